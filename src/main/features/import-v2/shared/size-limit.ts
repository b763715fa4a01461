import { MBOX } from "../../../../../shared/datasources/sources/mbox.ts";
import { OUTLOOK_PST } from "../../../../../shared/datasources/sources/outlook-pst.ts";
import { formatBytes } from "../../../../../shared/format-bytes.ts";
import { advise, type Refusal } from "../../../../../shared/imports/refusal.ts";
import { DATASOURCE_ALIASES } from "./datasource-aliases.ts";

export const IMPORT_SIZE_LIMIT_BYTES = 2_684_354_560;

/** Their importers read in pieces what was unpacked for them, however large it is. */
const LIMITLESS: readonly (string | undefined)[] = [MBOX.id, OUTLOOK_PST.id];

export const isLimitless = (datasourceName: string): boolean =>
  LIMITLESS.includes(DATASOURCE_ALIASES.get(datasourceName));

/** For a file that lies beyond the limit. */
export const refuseForSize = (file: string, datasourceName: string): Refusal =>
  advise(
    `${file} is larger than ${formatBytes(IMPORT_SIZE_LIMIT_BYTES)}.`,
    isLimitless(datasourceName) ? "Pack it into a ZIP file, and import that." : "Export it in smaller parts.",
  );
