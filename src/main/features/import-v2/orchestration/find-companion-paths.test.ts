/*
 * Runs findCompanionPaths against a small home folder that is built anew for each test. HOME
 * points there, so the paths that the code derives from the home folder lead to the test's own
 * files. The table pairs requests with the paths expected, written relative to that home, and a
 * last test covers a refused path.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { findCompanionPaths } from "./find-companion-paths.ts";

const MESSAGES = "Library/Messages";
const COPY = "Old Mac/Messages";
const NOTES = "Library/Group Containers/group.com.apple.notes";
const BACKUP = "Backups/phone";
const ROAM = ".config/Roam Research/local-graph-uploads";

let home: string;

beforeEach(() => {
  home = tempFolder();
  vi.stubEnv("HOME", home);
  const files = [`${MESSAGES}/chat.db`, `${MESSAGES}/chat.db-wal`, `${MESSAGES}/Attachments/a.png`];
  files.push(`${COPY}/chat.db`, `${COPY}/Attachments/a.png`);
  files.push(
    `${NOTES}/NoteStore.sqlite`,
    `${NOTES}/Accounts/b.png`,
    `${BACKUP}/Manifest.db`,
    `${ROAM}/c.png`,
  );
  for (const file of files) {
    mkdirSync(dirname(join(home, file)), { recursive: true });
    // Empty files will do, as the code asks only whether a path exists.
    writeFileSync(join(home, file), "");
  }
});

const SCHEDULED = { source: { type: "data", data: {} } } as const;

// What exists decides what is expected: the copied Messages folder has no chat.db-wal, so its row
// names chat.db alone. "applenotes" and "roam" are no keys of the companion table, so those rows
// go through the aliases too.
it.each<[string, Partial<ImportInput>, string[]]>([
  ["imessage", SCHEDULED, [`${MESSAGES}/chat.db`, `${MESSAGES}/chat.db-wal`, `${MESSAGES}/Attachments`]],
  [
    "imessage",
    { source: { type: "directory", path: "" }, pluginConfig: { iMessageBackupPath: `~/${BACKUP}` } },
    [BACKUP, `${MESSAGES}/Attachments`],
  ],
  [
    "imessage",
    { ...SCHEDULED, pluginConfig: { iMessageDbPath: `~/${COPY}/chat.db` } },
    [`${COPY}/chat.db`, `${COPY}/Attachments`, `${MESSAGES}/Attachments`],
  ],
  ["applenotes", SCHEDULED, [`${NOTES}/NoteStore.sqlite`, `${NOTES}/Accounts`]],
  [
    "applenotes",
    { ...SCHEDULED, pluginConfig: { databasePath: `~/${BACKUP}/Manifest.db` } },
    [BACKUP, `${BACKUP}/Manifest.db`],
  ],
  ["roam", { source: { type: "directory", path: "" } }, [ROAM]],
  ["chatgpt", SCHEDULED, []],
])("an import of %s with %j may also read %j", (datasourceName, request, expected) => {
  const paths = findCompanionPaths({ datasourceName, ...request } as ImportInput);
  expect(paths).toEqual(expected.map((path) => join(home, path)));
});

// The folder has to be created first. A missing one would be filtered out before validation, and
// nothing would be thrown.
it("no import is led to the user's keys", () => {
  mkdirSync(join(home, ".ssh"));
  const request = {
    datasourceName: "imessage",
    ...SCHEDULED,
    pluginConfig: { iMessageBackupPath: "~/.ssh" },
  };
  expect(() => findCompanionPaths(request as unknown as ImportInput)).toThrow("Access denied");
});
