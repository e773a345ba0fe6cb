// Its Android half ends the whole app whenever the window closes, calls and uploads included.
module.exports = { dependencies: { 'react-native-callkeep': { platforms: { android: null } } } };
