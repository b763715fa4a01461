import { join } from "node:path";
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type { Shell } from "../../../../shell/api/shell.ts";
import { providePlatformShell } from "../../../core/platform/platform-shell.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { writeFiles } from "../framework/testing/write-files.ts";
import { validateFdaAccess } from "./validate-fda-access.ts";

const MESSAGES = "Library/Messages/chat.db";
const NOTES = "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite";
const CANCEL = 1;

const messageBox = vi.fn(async () => CANCEL);
let home: string;

beforeEach(() => {
  home = tempFolder();
  messageBox.mockClear();
  vi.stubEnv("HOME", home);
  const platform = vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  providePlatformShell({
    dialogs: { messageBox },
    windows: { focused: () => undefined },
  } as unknown as Shell);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    platform.mockRestore();
    providePlatformShell(undefined);
  });
});

const data = { type: "data", data: {} } as const;
const file = (path: string) => ({ type: "file", path, name: "copy", size: 1, mimeType: "" }) as const;
/** A file in a folder's place stands for a refusal: the tests may run as root, whom modes don't stop. */
const REFUSED = { Library: "" };

it.each<
  [string, Record<string, string>, () => Pick<ImportInput, "datasourceName" | "source" | "pluginConfig">]
>([
  [
    "Notes on a Mac without Messages",
    { [NOTES]: "" },
    () => ({ datasourceName: "apple-notes", source: data }),
  ],
  ["Messages without Notes", { [MESSAGES]: "" }, () => ({ datasourceName: "imessage", source: data })],
  [
    "a copy that was chosen",
    { ...REFUSED, "copy.db": "" },
    () => ({ datasourceName: "imessage", source: file(join(home, "copy.db")) }),
  ],
  [
    "a backup that a setting names",
    { ...REFUSED, "backup/Manifest.db": "" },
    () => ({ datasourceName: "imessage", source: data, pluginConfig: { iMessageBackupPath: "~/backup" } }),
  ],
  ["what is missing, which the import tells", {}, () => ({ datasourceName: "imessage", source: data })],
  ["other sources", REFUSED, () => ({ datasourceName: "markdown", source: data })],
])("asks for no access for %s", async (_what, files, request) => {
  writeFiles(home, files);
  expect(await validateFdaAccess(request())).toBeNull();
  expect(messageBox).not.toHaveBeenCalled();
});

it("asks for access when the file itself can't be opened", async () => {
  writeFiles(home, REFUSED);
  const request = { datasourceName: "apple-notes", source: data };
  expect(await validateFdaAccess(request)).toBe("Full Disk Access is required for this import.");
  expect(messageBox).toHaveBeenCalledOnce();
});
