const { withAndroidManifest } = require('expo/config-plugins');

/** Android tells the app only of those others that it names: the ones that show a place. */
module.exports = (config) =>
  withAndroidManifest(config, (change) => {
    const { manifest } = change.modResults;
    const showsPlaces = { action: [{ $: { 'android:name': 'android.intent.action.VIEW' } }], data: [{ $: { 'android:scheme': 'geo' } }] };
    const [queries = {}] = manifest.queries ?? [];
    manifest.queries = [{ ...queries, intent: [...(queries.intent ?? []), showsPlaces] }];
    return change;
  });
