/*
 * Checks which answers of a writing action count as a change that wasn't made, and which text is
 * given as the reason.
 */
import { expect, it } from "vitest";
import { explainUndoneChange } from "./explain-undone-change.ts";

it.each([
  [{ success: false, error: "No such page" }, "No such page"],
  [{ accepted: false, importId: "1", message: "The disk is full" }, "The disk is full"],
  [{ ok: false, reason: "Confirm it first" }, "Confirm it first"],
  [{ success: false, error: "" }, "It could not be done, or only in part"],
  [{ entry: null, error: "No such file" }, "No such file"],
  [{ entry: {}, error: null }, undefined],
  [{ success: true, message: "Exported", error: "Two notes were left out" }, undefined],
])("an action that has answered %o has changed nothing because of: %s", (answer, reason) => {
  // An empty error is no reason, so the fixed sentence takes its place, while a verdict of true
  // outweighs any error text.
  expect(explainUndoneChange({ sideEffectClass: "write" }, answer)).toBe(reason);
  expect(explainUndoneChange({ sideEffectClass: "read" }, answer)).toBeUndefined();
});
