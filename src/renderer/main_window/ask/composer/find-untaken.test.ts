/*
 * Checks by the ids of the refused attachments, not by the wording of the reasons, what a model is
 * given.
 */
import { expect, it } from "vitest";
import type { Attachment } from "./attachment.ts";
import { findUntaken } from "./find-untaken.ts";

/**
 * Tells no capabilities, so it can take the picture below only if the static table knows its id.
 */
const MODEL = { providerModelId: "gpt-5.5", displayName: "GPT-5.5" };
const TEXT_MODEL = {
  providerModelId: "qwen3-8b",
  displayName: "Qwen",
  capabilities: { contextWindow: 8000, maxOutput: 1000, offers: [], imageInput: false, documentInput: true },
};
const NOTE: Attachment = {
  kind: "entry",
  id: "7",
  name: "Plan",
  what: "note",
  source: { _id: 1, datasourceId: 1 },
};
const file = (id: string, type: string, more = {}): Attachment => ({
  kind: "file",
  id,
  name: id,
  type,
  size: 10,
  ...more,
});

// In the last row, eleven files meet a limit of ten. Their ids are their indexes, so "10" is the
// eleventh and the only one refused.
it.each<[string, Attachment[], Parameters<typeof findUntaken>[1], string[]]>([
  ["pictures only to models that see them", [file("a", "image/png")], TEXT_MODEL, ["a"]],
  ["pictures to models that see them", [file("a", "image/png")], MODEL, []],
  ["no file that nobody can read", [file("a", "application/zip"), NOTE], MODEL, ["a"]],
  ["as many as it takes", Array.from({ length: 11 }, (_, n) => file(`${n}`, "text/plain")), MODEL, ["10"]],
])("gives a model %s", (_, attachments, model, untaken) => {
  expect([...findUntaken(attachments, model).keys()]).toEqual(untaken);
});
