import { expect, it } from "vitest";
import { listChoosable } from "./choosable.ts";
import { findImporter } from "./importers.ts";

it.each([
  ["claude", ["folder", "files"]],
  ["x-twitter", ["folder", "files"]],
  ["mbox", ["folder", "files"]],
  ["evernote", ["files"]],
  ["codex-local", ["folder"]],
  ["filesystem", ["folder"]],
])("Of %s, people can choose what they have, packed or not", (kind, choosable) => {
  expect(listChoosable(findImporter(kind)!)).toEqual(choosable);
});
