export const notificationId = (messageId: string) => `${messageId}:notification`;
