/**
 * Matches the whole title against four forms of dates: "2021-01-02" passes, "2021-1-2" and "About
 * 2021-01-02" don't.
 */
const MONTH = "(?:January|February|March|April|May|June|July|August|September|October|November|December)";
const DAILY_NOTE_TITLE = new RegExp(
  [
    `^${MONTH} \\d{1,2}(?:st|nd|rd|th), \\d{4}$`,
    `^\\d{1,2}-${MONTH}-\\d{4}$`,
    "^\\d{4}-\\d{2}-\\d{2}$",
    "^\\d{2}/\\d{2}/\\d{4}$",
  ].join("|"),
);

export const isRoamDailyNoteTitle = (title: string): boolean => DAILY_NOTE_TITLE.test(title);
