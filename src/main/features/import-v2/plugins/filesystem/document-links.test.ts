/*
 * Checks that links lead to the same file in whatever order the paths are listed, that a note
 * nearby wins over others of its name, and that a link leading nowhere still yields an entity.
 */
import { expect, it } from "vitest";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { DocumentLinks } from "./document-links.ts";

const PATHS = ["b/Rye.md", "a/Rye.md", "a/rye.md", "c/Oats.md", "c/Rye.md"];

it.each([
  ["[[Rye]]", "Home.md", "a/Rye.md"],
  ["[[Rye#Sowing|sow]]", "c/Oats.md", "c/Rye.md"],
  ["[](../b/rye.md)", "c/Oats.md", "b/Rye.md"],
  ["[](%2e%2e/%2e%2e/Wheat.md)", "c/Oats.md", undefined],
])("finds the same note for %s in %s on each drive", (content, notePath, target) => {
  for (const paths of [PATHS, PATHS.toReversed()]) {
    // The uid is the path itself, so the target can be compared directly.
    const links = new DocumentLinks({ paths, uidOf: (path) => path });
    const [block] = links.describe([{ source_uid: "text", content } as PluginBlockOutput], notePath);
    const [entity] = block!.metadata!.component_entities!;
    expect(entity!.entity_properties!.target_uid).toBe(target);
  }
});
