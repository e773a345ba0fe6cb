/** What the browser's tab is called while this screen is in front. */
export const tabTitle = (screen?: { title?: string }) => (screen?.title && screen.title !== 'Mivra' ? `${screen.title} – Mivra` : 'Mivra');
