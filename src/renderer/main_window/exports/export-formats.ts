/*
 * Holds the wording and the traits of the export formats, which the export dialog looks up by
 * format. The table is typed as a full record, so a new format choice doesn't compile until it is
 * described here. Its keys also serve as the list of offered formats, which makes their order
 * visible to the user. The two sets at the end adjust what is said about accompanying files and
 * about the folder.
 */
import type { FormatChoice } from "../../../../shared/exports/export-format.ts";

interface FormatDescription {
  /**
   * Shown below the format field. The dialog may add a further sentence to it, so it has to end as
   * a complete one.
   */
  readonly hint: string;
  /** How a text looks in it. */
  readonly sample: string;
}

/**
 * Closes the hints of the four formats that write a file for each entry, where it names the
 * exception. The table for spreadsheets and the imported files go without it.
 */
const SHARED = "Bookmarks, contacts and events share one.";

/** In the order in which they are offered. */
export const FORMAT_DESCRIPTIONS: Readonly<Record<FormatChoice, FormatDescription>> = {
  markdown: {
    hint: `A text file for each entry, with its pictures. Opens in every notes app. ${SHARED}`,
    sample: `---
created: "2024-05-01T10:00:00.000Z"
updated: "2024-05-01T10:20:00.000Z"
kestrune:
  …
---

# Trip to Lisbon

## User

Where do the old trams run?

## Assistant

Line **28** crosses the old town.`,
  },
  html: {
    hint: `A page for each entry, with its pictures. Opens in every browser. ${SHARED}`,
    sample: `<h1 class="depth-0">Trip to Lisbon</h1>
<p><time datetime="2024-05-01T10:00:00.000Z">Wed, 01 May 2024 10:00:00 GMT</time></p>
<ul>
<li>User</li>
<ul><li>Where do the old trams run?</li></ul>
<li>Assistant</li>
<ul><li>Line 28 crosses the old town.</li></ul>`,
  },
  csv: {
    hint: "All in one file, with a row for each piece of text. For spreadsheets and databases.",
    sample: `id,source_uid,content,container,…
1,trip,Trip to Lisbon,,…
2,trip-1,Where do the old trams run?,1,…
3,trip-2,Line 28 crosses the old town.,1,…`,
  },
  enex: {
    hint: `A file for each entry, for note apps that read Evernote’s exports. ${SHARED}`,
    sample: `<note>
<title>Trip to Lisbon</title>
<content><![CDATA[
<en-note>
<p>User</p>
<p>Where do the old trams run?</p>
<p>Assistant</p>
<p>Line 28 crosses the old town.</p>`,
  },
  "roam-json": {
    hint: `A file for each entry, for outliners that read Roam’s exports. ${SHARED}`,
    sample: `{
  "title": "Trip to Lisbon",
  "children": [
    { "string": "User", "children": [
      { "string": "Where do the old trams run?" }`,
  },
  source: { hint: "The very files from which the source was imported.", sample: "" },
};

/** What lies outside of the vault stays there. */
export const WITHOUT_FILES: ReadonlySet<FormatChoice> = new Set(["csv", "source"]);

/** Their files get no folder of their own, unless there are others of the same names. */
export const WRITTEN_LOOSE: ReadonlySet<FormatChoice> = new Set(["html", "enex", "roam-json"]);
