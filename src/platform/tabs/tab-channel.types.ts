export type TabChannel<News> = { tell(news: News): void; close(): void };
/** Joins the channel of this name, on which all others hear what one tells. */
export type JoinTabs = <News>(name: string, hear: (news: News) => void) => TabChannel<News>;
