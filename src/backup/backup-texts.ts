/**
 * Turns sizes and moments into text for people: 1,572,864 bytes become "1.50 MB", and dates follow
 * the default locale.
 */
export const sizeText = (bytes: number) => `${(bytes / 1_048_576).toFixed(2)} MB`;

export const dateText = (date: Date) => date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });
export const timeText = (date: Date) => date.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
export const momentText = (date: Date) => `${dateText(date)} at ${timeText(date)}`;
