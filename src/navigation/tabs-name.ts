/** The texts under the bottom tabs. */
export const tabsName = {
  chats: 'Chats',
  call: 'Call',
  calendar: 'Events',
  add: 'Add',
  mentions: 'Mentions',
  profile: 'You',
  inbox: 'Inbox',
} as const;
