/*
 * Tests DesktopDialogs against a shell script named zenity that comes first on the PATH, so no
 * real dialog opens. Each test has a fresh folder for that script, its prepared output and the
 * arguments it was given. The second group needs no program, since a file of answers replies in
 * the user's place.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { DesktopDialogs } from "./desktop-dialogs.ts";
import type { MessageBoxes } from "./message-boxes.ts";

/**
 * No scripted answer below leads to 7, so this number shows that a question went on to the message
 * boxes.
 */
const messageBoxes = { show: vi.fn(async () => 7) };
const dialogsWith = (answersFile?: string) =>
  new DesktopDialogs(messageBoxes as unknown as MessageBoxes, async () => ["/fallback"], answersFile);

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-dialogs-"));
  vi.stubEnv("PATH", `${folder}:/usr/bin:/bin`);
  vi.stubEnv("DISPLAY", ":0");
  vi.stubEnv("XDG_CURRENT_DESKTOP", undefined);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** Puts a program in place of the system's that notes its arguments, one a line, and answers. */
function answerAs(output: string, exitCode = 0) {
  // The output has a file of its own because quotes, breaks and control characters would need
  // escaping within the script's text.
  writeFileSync(join(folder, "output"), output);
  writeFileSync(
    join(folder, "zenity"),
    `#!/bin/sh\nprintf '%s\\n' "$@" > '${folder}/given'\ncat '${folder}/output'\nexit ${exitCode}\n`,
  );
  chmodSync(join(folder, "zenity"), 0o755);
  // Reads the arguments when called, which has to be after the dialog ran.
  return () => readFileSync(join(folder, "given"), "utf8").trimEnd().split("\n");
}

describe.runIf(process.platform === "linux")("File dialogs", () => {
  it("give every chosen path, whatever its name holds", async () => {
    const given = answerAs("/a|b.txt\u0001/line\nbreak\n\u0001/ends with a break\n\n");
    mkdirSync(join(folder, "start here"));
    const answer = await dialogsWith().open({
      title: "$(touch x) `y`",
      defaultPath: join(folder, "start here"),
      properties: ["openFile", "multiSelections"],
      filters: [{ name: "Text", extensions: ["txt"] }],
    });
    expect(answer).toEqual({
      canceled: false,
      filePaths: ["/a|b.txt", "/line\nbreak\n", "/ends with a break\n"],
    });
    // The title comes through unexpanded, and the folder gains a slash so that the dialog starts
    // inside it.
    expect(given()).toEqual(
      expect.arrayContaining([
        "--title=$(touch x) `y`",
        `--filename=${join(folder, "start here")}/`,
        "--file-filter=Text | *.[tT][xX][tT]",
      ]),
    );
  });

  it("tell a cancelled choice from a failure", async () => {
    answerAs("", 1);
    expect(await dialogsWith().save({})).toEqual({ canceled: true });
    expect(await dialogsWith().open({})).toEqual({ canceled: true, filePaths: [] });
    // 1 is the exit code that zenity's description names for a cancelled choice; another code but
    // 0 has to reject.
    answerAs("", 255);
    await expect(dialogsWith().save({})).rejects.toThrow("zenity");
  });
});

describe("A test's answers", () => {
  it("stand in for the user's, are read anew each time and leave other dialogs alone", async () => {
    const file = join(folder, "answers.json");
    const dialogs = dialogsWith(file);
    writeFileSync(
      file,
      JSON.stringify({ "Select Folder": ["/vault"], "Delete it?": "Keep", "Save File": [] }),
    );
    // Without a title the question is called "Select Folder", and that is the key its answer is
    // found under.
    expect(await dialogs.open({ properties: ["openDirectory"] })).toEqual({
      canceled: false,
      filePaths: ["/vault"],
    });
    // An empty list is an answer too and means cancelled; no program is asked.
    expect(await dialogs.save({})).toEqual({ canceled: true });
    const question = { title: "Sure?", message: "Delete it?", buttons: ["Delete", "Keep"] };
    expect(await dialogs.messageBox(question)).toBe(1);
    // The first answer was found by the message, this one by the title. The same `dialogs` object
    // gives both, so the file can't have been kept from the first reading.
    writeFileSync(file, JSON.stringify({ "Sure?": "Delete" }));
    expect(await dialogs.messageBox(question)).toBe(0);
    expect(await dialogs.messageBox({ message: "Another" })).toBe(7);
  });
});
