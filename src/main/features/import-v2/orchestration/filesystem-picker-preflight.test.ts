import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import type { ActiveImport } from "./active-import.ts";
import { FilesystemPickerPreflight } from "./filesystem-picker-preflight.ts";
import { importRequest, startImports, VAULT } from "./testing/start-imports.ts";

let folder: string;
let preflight: FilesystemPickerPreflight;

beforeEach(async () => {
  folder = tempFolder();
  for (const path of ["docs/letters", "pictures", "music/new", "old"]) {
    mkdirSync(join(folder, path), { recursive: true });
  }
  // Picking the link must count as picking `docs`, so a comparison of the written paths alone
  // wouldn't do.
  symlinkSync(join(folder, "docs"), join(folder, "link"));
  writeFileSync(join(folder, "file"), "");
  const vault = (await startImports()).vault();
  const datasource = addRow(vault, "datasource", { name: "filesystem" });
  const add = (guid: string, path: string, status = "active") =>
    addRow(vault, "datastore", {
      guid,
      status,
      datasource,
      name: guid.toUpperCase(),
      source_domain: "filesystem",
      source_uri: join(folder, path),
    });
  add("docs", "docs");
  // A datastore that is being deleted no longer occupies its folder, so `old` can be picked again.
  add("old", "old", "deleting");
  const running = {
    importId: "new-music",
    input: importRequest({
      vaultId: VAULT,
      datasourceName: "filesystem",
      datastoreName: "Music",
      source: { type: "directory", path: join(folder, "music") },
    }),
  } as ActiveImport;
  preflight = new FilesystemPickerPreflight(() => [running], {
    // Returns its arguments, which lets a test see the path and the options that reached the
    // probe.
    preScan: async (rootPath, options) => ({ rootPath, ...options }),
    captureVolumeIdentity: async () => ({ volumeId: null }),
  });
});

/**
 * `more` is spread last, so a test can put another `vaultId` in place of the usual one.
 */
const pick = (path: string, more: object = {}) =>
  preflight.handleFilesystemPickerPreflight({ path, vaultId: VAULT, ...more });

it("describes a folder that can be imported", async () => {
  const path = join(folder, "pictures");
  // The picked path has a detour and a trailing slash; both the answer and the probe must get the
  // tidied one.
  expect(await pick(`${folder}/docs/../pictures/`, { includeHidden: true, maxDepth: 2 })).toEqual({
    ok: true,
    path,
    preScan: { rootPath: path, includeHidden: true, maxDepth: 2 },
    volume: { volumeId: null },
  });
  expect(await pick(join(folder, "old"))).toMatchObject({ ok: true });
  // A datastore doesn't conflict with its own folder. Its guid is `docs`, so the id must match
  // regardless of capitals.
  expect(await pick(join(folder, "docs"), { datastoreId: "DOCS" })).toMatchObject({ ok: true });
});

// Drives and network shares must be refused on every platform, by the form of their path. None of
// these gets as far as the check for a folder.
it.each([
  ["/", "PATH_TOO_BROAD", "Choose a subfolder instead of the filesystem root."],
  ["C:", "PATH_TOO_BROAD", "Choose a subfolder instead of a whole drive."],
  ["\\\\server\\share", "PATH_TOO_BROAD", "Choose a subfolder instead of a whole network share."],
  ["~", "PATH_TOO_BROAD", "Choose a subfolder instead of your whole home folder."],
  [`${homedir()}/Desktop/`, "PATH_TOO_BROAD", "Choose a subfolder instead of your whole Desktop."],
])("finds %s too much", async (path, code, message) => {
  expect(await pick(path)).toMatchObject({ ok: false, code, message });
});

// An empty path picks the temporary folder itself, which contains the tracked ones. `Music` is
// only being imported and has no row yet, but blocks the folders inside it all the same.
it.each([
  ["link", "same", 'This folder is already tracked by "DOCS".'],
  ["docs/letters", "candidate-child", /^This folder is inside "DOCS" \(.+docs\)\. Pick a non-overlapping/],
  ["music/new", "candidate-child", /^This folder is inside "Music"/],
  ["", "candidate-parent", /^This folder contains "DOCS" \(.+\)\. Pick a more specific/],
])("finds that %j overlaps with what is imported", async (path, kind, message) => {
  expect(await pick(join(folder, path))).toMatchObject({
    ok: false,
    code: "PATH_OVERLAP",
    conflict: { kind },
    message: typeof message === "string" ? message : expect.stringMatching(message),
  });
});

// A missing folder and a file share one code. The last case fails in the schema, as `yes` is not a
// boolean.
it.each([
  ["gone", {}, "SOURCE_NOT_DIRECTORY"],
  ["file", {}, "SOURCE_NOT_DIRECTORY"],
  ["pictures", { vaultId: "vault-2b" }, "VAULT_ACCESS_DENIED"],
  ["pictures", { includeHidden: "yes" }, "BAD_REQUEST"],
])("tells what is wrong with %s %j", async (path, more, code) => {
  expect(await pick(join(folder, path), more)).toMatchObject({ ok: false, code });
});
