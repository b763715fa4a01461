/*
 * Tests how a folder's import is rewritten into the region below a workspace root, and which
 * blocks the region's assertion refuses. Small hand-made walks go through toWorkspaceRegionBlocks,
 * and the results are compared by uid, container and metadata. The last cases take a block that
 * passes and spoil one property at a time, which ties each message to one rule.
 */
import { expect, it } from "vitest";
import type { PluginBlockOutput } from "../framework/plugin-block-output.ts";
import { assertWorkspaceRegionBlock, toWorkspaceRegionBlocks } from "./workspace-region.ts";

const SEAT = { projectGuid: "garden", createdAt: 5 };

/**
 * Carries the isRoot mark everywhere, so that a test can see it vanish from the region's metadata.
 */
const block = (source_uid: string, container: string | null): PluginBlockOutput => ({
  source_uid,
  container,
  content: source_uid,
  ctime: new Date(1),
  mtime: new Date(1),
  structure_type: "set",
  is_boundary: true,
  is_entry: true,
  sequence: 0,
  metadata: { isRoot: true },
});

it("hangs the content of a folder below the root of its project's workspace", () => {
  // Two blocks have no container. The first is the folder itself, whose place the root takes;
  // "stray" is kept and hung below the root.
  const walk = [block("folder", null), block("docs", "folder"), block("a.md", "docs"), block("stray", null)];
  const region = toWorkspaceRegionBlocks(walk, SEAT);
  expect(region.map(({ source_uid, container }) => [source_uid, container])).toEqual([
    ["agent-workspace:root:garden", null],
    ["agent-workspace:docs", "agent-workspace:root:garden"],
    ["agent-workspace:a.md", "agent-workspace:docs"],
    ["agent-workspace:stray", "agent-workspace:root:garden"],
  ]);
  // An exact comparison, so an isRoot that survived the rewriting would fail here.
  expect(region[1]?.metadata).toEqual({ origin: "workspace-fs" });
  region.forEach(assertWorkspaceRegionBlock);
});

it("has links and the signs of footnotes lead to where their targets are now", () => {
  const metadata = {
    component_entities: [
      { component_id: "a", entity_type: "Reference", entity_properties: { target_uid: "a.md" } },
    ],
    footnotes: [{ name: "1", target_uid: "note" }],
  };
  const walk = [block("folder", null), { ...block("b.md", "folder"), metadata }];
  expect(toWorkspaceRegionBlocks(walk, SEAT)[1]?.metadata).toMatchObject({
    component_entities: [{ entity_properties: { target_uid: "agent-workspace:a.md" } }],
    footnotes: [{ name: "1", target_uid: "agent-workspace:note" }],
  });
});

it.each<[Partial<PluginBlockOutput>, string]>([
  [{ source_uid: "a.md" }, "is missing the 'agent-workspace:' source_uid namespace"],
  [{ metadata: {} }, "is missing metadata.origin='workspace-fs'"],
  [{ container: null }, "has a null container but is not the workspace_root"],
])("refuses a block of the region that has %j", (change, message) => {
  // Index 0 is the root, which may have a null container. The last case needs a block below it.
  const [, docs] = toWorkspaceRegionBlocks([block("folder", null), block("docs", "folder")], SEAT);
  expect(() => assertWorkspaceRegionBlock({ ...docs!, ...change })).toThrow(message);
});
