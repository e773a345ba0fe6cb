export type TabChannel<News> = { tell(news: News): void; close(): void };
/** Joins the channel of this name, on which all others hear what one tells. `onLeave` is called when one of them has left, also by a crash. */
export type JoinTabs = <News>(name: string, hear: (news: News) => void, onLeave?: () => void) => TabChannel<News>;
