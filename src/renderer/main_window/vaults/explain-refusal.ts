const REASONS: readonly (readonly [RegExp, string])[] = [
  [/^SECURITY VIOLATION/, "This folder belongs to the operating system. Choose one of your own."],
  [/\b(EACCES|EPERM|EROFS)\b/, "Kestrune is not allowed to write there. Choose another folder."],
  [/\bENOENT\b/, "The folder is not there any more. Choose another one."],
  [/\bENOSPC\b/, "The drive is full. Make room, or choose a folder on another drive."],
  [/^Symbolic links/, "This is only a link to another folder. Choose the folder itself."],
];

/** What the main part says against a folder, in words that help the user. */
export const explainRefusal = (message: string): string =>
  REASONS.find(([pattern]) => pattern.test(message))?.[1] ?? message;
