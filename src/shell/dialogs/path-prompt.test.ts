/*
 * Drives PathPrompt with mocked windows and boxes, whose replies are queued in advance, while real
 * files in a temporary home decide what is accepted. Each call has to use up its queue, or the
 * rest would answer the next one.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import type { FileQuestion } from "./file-question.ts";
import type { MessageBoxes } from "./message-boxes.ts";
import { PathPrompt } from "./path-prompt.ts";
import type { QuestionWindows } from "./question-windows.ts";

it("A typed path is asked for again until it can be used", async () => {
  const home = mkdtempSync(join(tmpdir(), "kestrune-path-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  writeFileSync(join(home, "old.zip"), "");
  const ask = vi.fn<QuestionWindows["ask"]>();
  const show = vi.fn<MessageBoxes["show"]>();
  const prompt = new PathPrompt(
    { ask } as unknown as QuestionWindows,
    { show } as unknown as MessageBoxes,
    home,
  );
  const question: FileQuestion = {
    kind: "save",
    title: "Save File",
    filters: [],
    allowsMany: false,
    showsHidden: false,
  };
  const keep = 1;
  // The first path lies in no existing folder, the second is taken by a file, and the third is
  // free and needs no box.
  ask
    .mockResolvedValueOnce("missing/new.zip")
    .mockResolvedValueOnce("old.zip")
    .mockResolvedValueOnce("~/new.zip");
  // The 0 merely closes the error box; `keep` is the "Cancel" button of the question about
  // replacing.
  show.mockResolvedValueOnce(0).mockResolvedValueOnce(keep);
  expect(await prompt.ask(question)).toEqual([join(home, "new.zip")]);
  expect(show).toHaveBeenCalledTimes(2);

  // A file is refused where a folder is wanted.
  ask.mockResolvedValueOnce("old.zip").mockResolvedValueOnce(home);
  show.mockResolvedValueOnce(0);
  expect(await prompt.ask({ ...question, kind: "folder" })).toEqual([home]);

  ask.mockResolvedValueOnce(undefined);
  expect(await prompt.ask(question)).toEqual([]);
});
