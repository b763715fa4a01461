import { kindOf } from "../../sources/datasource-kinds.ts";

/** For kinds whose own name says already what their entries are. */
const NAMES: Readonly<Record<string, string>> = {
  "apple-contacts-archive": "all Apple contacts",
  "apple-notes": "all Apple notes",
  "chromium-bookmarks": "all browser bookmarks",
  filesystem: "all files and folders",
  "ics-calendar": "all calendar events",
  mbox: "all mail",
  "otter-docx": "all Otter transcripts in Word files",
  "outlook-pst": "all Outlook mail",
  "vcf-contacts": "all contact cards",
};

/** "all ChatGPT conversations". */
export function nameAllOf(datasourceName: string): string {
  const { name, entry } = kindOf(datasourceName);
  return NAMES[datasourceName] ?? `all ${name} ${entry[1]}`;
}
