/** Otter ends the names of what it exports with it. Browsers number what has the name of an earlier download. */
const OTTER_MARK = /[\s_.-]+otter[_.]ai(?=(?: ?\(\d+\))?$)/i;

/** "Sync (1)" for "Sync_otter_ai (1)". */
export const withoutOtterMark = (nameWithoutEnding: string): string =>
  nameWithoutEnding.replace(OTTER_MARK, "");
