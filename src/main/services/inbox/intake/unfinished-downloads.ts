/** Browsers name a file like this until they have all of it. */
export const UNFINISHED_ENDINGS = [".crdownload", ".part", ".partial", ".opdownload", ".download", ".tmp"];

export const isUnfinishedDownload = (name: string): boolean =>
  UNFINISHED_ENDINGS.some((ending) => name.toLowerCase().endsWith(ending));
