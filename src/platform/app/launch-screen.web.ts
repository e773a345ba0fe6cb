/** The page shows it from before the first script ran. */
export const hideLaunchScreen = () => document.getElementById('launch')?.remove();
