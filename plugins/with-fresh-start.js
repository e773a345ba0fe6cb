const { withMainActivity } = require('expo/config-plugins');

const OPENS = '    super.onCreate(null)\n';
const FORGETS = `    // What opened the app first, a link or a notification, was followed then: Android names it whenever it brings the app back.
    if (savedInstanceState != null || (intent.flags and android.content.Intent.FLAG_ACTIVITY_LAUNCHED_FROM_HISTORY) != 0) {
      intent = android.content.Intent(android.content.Intent.ACTION_MAIN)
    }
`;

/** Whoever comes back to an app that Android has ended meanwhile finds it as if they had opened it themselves. */
module.exports = (config) =>
  withMainActivity(config, (change) => {
    const { contents } = change.modResults;
    if (!contents.includes(OPENS)) throw new Error('The window of the Android app begins in another way than before.');
    change.modResults.contents = contents.replace(OPENS, FORGETS + OPENS);
    return change;
  });
