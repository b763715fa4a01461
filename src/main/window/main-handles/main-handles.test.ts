/*
 * Tests the handles that copy, save and describe single files, with real files in a temporary
 * folder and a fake platform shell. Each test gets a new folder and shell, and the save dialog
 * answers only what a test has queued for it. The copying and describing handles are expected to
 * answer every failure, whereas saving rejects an invalid request.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { Shell } from "../../../shell/api/shell.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { providePlatformShell } from "../../core/platform/platform-shell.ts";
import { tempFolder } from "../../libs/testing/temp-folder.ts";
import { fsCopyFileToClipboard } from "./fs-copy-file-to-clipboard.ts";
import { fsGetFileMetadata } from "./fs-get-file-metadata.ts";
import { fsSaveFile } from "./fs-save-file.ts";

OTelLoggerFactory.setLogLevel("error");

describe("handles for single files", () => {
  const save = vi.fn();
  const clipboard = { writeText: vi.fn(), writeImage: vi.fn(), readImage: vi.fn() };
  /** Knows a picture only by its address, as a decoder that needs to be told the format. */
  const image = (source: unknown) => ({
    // Only a PNG data address with this very start passes as a picture, so the "?" in broken.png
    // comes out as an empty image.
    isEmpty: () => !String(source).startsWith("data:image/png;base64,cGljdHVyZQ"),
    size: () => ({ width: 1, height: 1 }),
  });
  let folder: string;
  const makeFile = (name: string, content: string) => {
    writeFileSync(join(folder, name), content);
    return join(folder, name);
  };

  beforeEach(() => {
    folder = tempFolder();
    // Refusals are logged as well as answered.
    vi.spyOn(process.stdout, "write").mockReturnValue(true);
    // What is read back from the clipboard is empty unless a test says otherwise.
    clipboard.readImage.mockResolvedValue(image(""));
    // The shell has just these three parts; code that reaches for another one finds undefined.
    providePlatformShell({ clipboard, image, dialogs: { save } } as unknown as Shell);
  });
  afterEach(() => {
    // Forgets calls and queued answers, on which the later check that no dialog was shown depends.
    save.mockReset();
    providePlatformShell(undefined);
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  });

  it("copies texts and pictures, and says why it can't copy anything else", async () => {
    // The ending in capitals shows that the type is recognised whatever its case.
    const text = makeFile("notes.MD", "# Notes");
    const picture = makeFile("a.png", "picture");
    expect(await fsCopyFileToClipboard({ path: text })).toEqual({
      success: true,
      message: "Successfully copied text file",
      payload: { path: text },
    });
    expect(clipboard.writeText).toHaveBeenCalledWith("# Notes");
    expect(await fsCopyFileToClipboard({ path: picture })).toMatchObject({
      success: true,
      message: "Successfully copied using alternative method",
    });
    // Each payload is paired with a part of the message that it must be refused with. Even null
    // gets an answer rather than a rejection.
    for (const [payload, message] of [
      [{ path: makeFile("broken.png", "?") }, "Failed to create valid image from buffer"],
      [{ path: makeFile("README", "") }, "Unsupported file type for clipboard operation"],
      [{ path: join(folder, "gone.txt") }, "ENOENT"],
      [{ path: 5 }, "Invalid request"],
      [null, "Invalid request"],
    ]) {
      const refusal = { success: false, message: expect.stringContaining(String(message)) };
      expect(await fsCopyFileToClipboard(payload)).toMatchObject(refusal);
    }
  });

  it("saves a copy where the user says, also in the place of another file", async () => {
    const path = makeFile("3f2a.pdf", "invoice");
    const filePath = makeFile("old.pdf", "older");
    save.mockResolvedValueOnce({ canceled: false, filePath });
    // The slash can't be part of a file name and becomes a hyphen, and the dot at the end goes, so
    // the dialog proposes "Invoice 5-2024.pdf".
    expect(await fsSaveFile({ path, defaultName: "Invoice 5/2024.pdf." })).toEqual({
      success: true,
      message: "File saved",
      payload: { path: filePath },
    });
    expect(readFileSync(filePath, "utf8")).toBe("invoice");
    expect(save).toHaveBeenCalledWith(
      expect.objectContaining({
        defaultPath: "Invoice 5-2024.pdf",
        filters: [
          { name: "PDF", extensions: ["pdf"] },
          { name: "All Files", extensions: ["*"] },
        ],
      }),
    );

    save.mockResolvedValueOnce({ canceled: true });
    // ".." leaves no usable name, so the source's own name is proposed.
    expect(await fsSaveFile({ path, defaultName: ".." })).toMatchObject({ success: false, canceled: true });
    expect(save).toHaveBeenLastCalledWith(expect.objectContaining({ defaultPath: "3f2a.pdf" }));
    // A dialog that can't be shown is answered with canceled false, unlike the cancelled one
    // above.
    save.mockRejectedValueOnce(new Error("No dialog program"));
    expect(await fsSaveFile({ path })).toMatchObject({ success: false, canceled: false, payload: { path } });
    await expect(fsSaveFile({ path: [] })).rejects.toThrow("Invalid request");
  });

  it("saves copies in a folder beside what is there", async () => {
    const path = makeFile("3f2a.jpg", "rose");
    makeFile("Rose.jpg", "older");
    // "Rose.jpg" is taken from the start. The first round therefore gets number 2, and the second
    // finds that taken as well and gets 3.
    for (const name of ["Rose 2.jpg", "Rose 3.jpg"]) {
      const copy = join(folder, name);
      expect(await fsSaveFile({ path, defaultName: "Rose.jpg", folder })).toMatchObject({
        payload: { path: copy },
      });
      expect(readFileSync(copy, "utf8")).toBe("rose");
    }
    expect(readFileSync(join(folder, "Rose.jpg"), "utf8")).toBe("older");
    // The missing folder isn't created: ENOENT ends the search for a free name at once.
    await expect(fsSaveFile({ path, folder: join(folder, "gone") })).rejects.toThrow("ENOENT");
    expect(save).not.toHaveBeenCalled();
  });

  it("describes a file, or the first other one that is there", async () => {
    const path = makeFile("a.txt", "12345");
    vi.stubEnv("HOME", folder);
    // The name starts with "Library", so the request for "/LibraryX" is looked up below the
    // stubbed HOME.
    makeFile("LibraryX", "");
    // The five characters are five bytes: "5.00 B" for people, and the plain number 5 when
    // humanReadable is left out.
    expect(await fsGetFileMetadata({ path, humanReadable: true })).toMatchObject({ path, size: "5.00 B" });
    expect(await fsGetFileMetadata({ path: "/LibraryX" })).toMatchObject({ path: join(folder, "LibraryX") });
    const missing = join(folder, "missing");
    expect(existsSync(missing)).toBe(false);
    const whiteList = [missing, path];
    expect(await fsGetFileMetadata({ path: missing, whiteList })).toMatchObject({ path, size: 5 });
    // The second payload names a file that is there and fails only because its white list is a
    // string instead of an array.
    for (const payload of [{ path: missing }, { path, whiteList: path }, undefined]) {
      expect(await fsGetFileMetadata(payload)).toMatchObject({
        success: false,
        message: "Failed to retrieve file metadata",
        payload: null,
      });
    }
  });
});
