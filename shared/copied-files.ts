/** The files whose content fits on the clipboard, by the ending of their names. */
export const COPIED_PICTURES: readonly string[] = ["png", "jpg", "jpeg", "bmp", "webp", "ico"];
export const COPIED_TEXTS: readonly string[] = ["txt", "md", "json", "csv"];

/** What stands behind the last dot, or the whole name where there is none. */
export const endingOf = (path: string): string => path.split(".").at(-1)!.toLowerCase();

export const canCopyFile = (path: string): boolean =>
  [...COPIED_PICTURES, ...COPIED_TEXTS].includes(endingOf(path));
