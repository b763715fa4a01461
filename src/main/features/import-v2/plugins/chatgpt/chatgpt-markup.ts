/** Characters that stand around references in the text of a message. */
export const ChatGptMarkup = {
  START: "\uE200",
  END: "\uE201",
  /** Between the name of a reference and its body. */
  SEPARATOR: "\uE202",
} as const;
