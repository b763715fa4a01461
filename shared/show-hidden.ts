/** What can't be seen, or turns the direction of letters: with it, a text could pretend to be another one. */
const HIDDEN = /[\u200B\u200E\u200F\u202A-\u202E\u2060-\u2069\uFEFF]/g;

/** The text with a sign wherever something is hidden in it. Who decides by a text must see all of it. */
export const showHidden = (text: string): string => text.replace(HIDDEN, "\uFFFD");
