/*
 * Checks that a file in the inbox is matched to its source both by its full path and, after a
 * move, by folder and file name alone.
 */
import { utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { writeFiles } from "../../../features/import-v2/framework/testing/write-files.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { SourceNote } from "../manifest/source-notes.ts";
import { listImportedFiles } from "./imported-files.ts";

it.each([
  ["where it is", (inbox: string) => inbox],
  ["where it was before the vault was moved", () => "/former/Inbox"],
])(
  "knows a file of the inbox by the source that names it %s, unless it has changed since",
  async (_place, findFormer) => {
    const inbox = join(tempFolder(), "Inbox");
    writeFiles(inbox, { "Tea.md": "# Tea", "Coffee.md": "# Coffee", "New.md": "# New" });
    const importedAt = Date.now() - 60_000;
    // Tea.md is five seconds older than its import, in the seconds that utimes takes. Coffee.md
    // keeps the time of writing, a minute after the import, so it counts as changed.
    utimesSync(join(inbox, "Tea.md"), importedAt / 1000 - 5, importedAt / 1000 - 5);
    const sources = ["Tea", "Coffee"].map(
      (guid) => ({ guid, sourceUri: join(findFormer(inbox), `${guid}.md`), ctime: importedAt }) as SourceNote,
    );
    const files = await listImportedFiles(inbox, sources);
    // New.md is absent because no source names it.
    expect(files).toMatchObject([
      { artifactPath: join(inbox, "Tea.md"), sizeBytes: 5, datastoreGuid: "Tea" },
    ]);
  },
);
