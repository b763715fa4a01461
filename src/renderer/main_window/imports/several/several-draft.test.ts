/*
 * Checks that a refusal is hidden, not deleted, while a row brings the files after all.
 */
import { expect, it } from "vitest";
import type { RefusedFiles } from "../../../../../shared/imports/recognition.ts";
import { changeRow, listRefused, type SeveralRow, severalStore, takeStepOfRefused } from "./several-draft.ts";

it("leaves out what notes don't show only as long as their folder is imported as notes", () => {
  const notes: SeveralRow = {
    paths: ["/notes"],
    name: "notes",
    kind: "markdown",
    kinds: ["markdown"],
    possibleKinds: [],
    isGuess: false,
    isPerFile: false,
  };
  const nextStep = { type: "take-kind", kind: "filesystem", paths: ["/notes"] } as const;
  const picture: RefusedFiles = { name: "notes", reason: "No note shows it.", nextStep, fileCount: 1 };
  // The store is shared by the whole module, so the test fills it first.
  severalStore.set({ rows: [notes], refused: [picture] });
  expect(takeStepOfRefused(picture)).toBe(true);
  expect(listRefused(severalStore.value)).toEqual([]);
  // The old row object still finds its entry, because rows are matched by paths and kinds, and the
  // step changed only the chosen kind.
  changeRow(notes, { kind: "markdown" });
  expect(listRefused(severalStore.value)).toEqual([picture]);
});
