/*
 * Checks the grouping of hits from rows to titles, with blocks that are written as short paths.
 * The helper row makes a block of a path, and group numbers and scores the blocks, runs the pass
 * over them and condenses each cluster to its title and descendants. The expectations thus show
 * the anchor and the order at once. The last two tables check titles and metadata by themselves.
 */
import { describe, expect, it, vi } from "vitest";
import { clusterAnchorTitle } from "./cluster-anchor-title.ts";
import { type ClusterRow, parseEntityAndShape } from "./cluster-hit.ts";
import { runClusterPass } from "./run-cluster-pass.ts";

/**
 * Anchor selection reads the second and third names of a shape. That is why a folder can't be an
 * anchor although it is a container, and why a heading counts as a section.
 */
const SHAPES: Readonly<Record<string, string[]>> = {
  folder: ["structural", "container", "folder"],
  file: ["document", "container", "file"],
  heading: ["document", "item", "heading"],
  text: ["document", "item", "paragraph"],
  chat: ["chat", "container", "conversation"],
  message: ["chat", "turn", "message", "user"],
};

/** A block by its path, each part of which begins with its kind: "folder/file 1/text 2". */
function row(path: string, datastore = 1): ClusterRow {
  // "folder/file 1/text 2" becomes the uid "text 2" with the path ["folder","file 1"], the content
  // "The text 2" and the shape listed under "text".
  const uids = path.split("/");
  const uid = uids.at(-1)!;
  return {
    _id: 1,
    source_uid: uid,
    datastore,
    container: null,
    root_id: null,
    content: `The ${uid}`,
    id_path: JSON.stringify(uids.slice(0, -1)),
    is_boundary: 1,
    structure_type: "sequence",
    metadata: JSON.stringify({ shape: SHAPES[uid.split(" ")[0]!] }),
  };
}

/**
 * By default the vault holds a block for every step of every found path, so no ancestor is
 * missing. Tests that need a gap pass a vault of their own.
 */
function group(
  found: readonly ClusterRow[],
  vault: readonly ClusterRow[] = found.flatMap(({ id_path: path, datastore }) =>
    (JSON.parse(path) as string[]).map((_, index, uids) =>
      row(uids.slice(0, index + 1).join("/"), datastore),
    ),
  ),
) {
  const logger = { warn: vi.fn() };
  // The helper row gives every block the id 1, so ids are set here by position. Scores of 1, 1/2,
  // 1/3 and so on then follow the order in which a test lists its paths.
  const rows = found.map((block, index) => ({ ...block, _id: index + 1 }));
  const pass = runClusterPass({
    rows,
    scores: new Map(rows.map(({ _id }) => [_id, 1 / _id])),
    // Returns just those wanted blocks that the vault has, and leaves out the others without an
    // error.
    loadAncestors: (wanted) =>
      vault.filter(({ datastore, source_uid: uid }) => wanted.get(datastore)?.has(uid)),
    failureMessage: "Lost",
    logger,
  });
  const list = (clusters: typeof pass.clusters) =>
    clusters.map(({ anchorTitle, descendantSourceUids: uids }) => `${anchorTitle}: ${uids.join(", ")}`);
  return { ...pass, clusters: list(pass.clusters), permissive: list(pass.permissiveClusters), logger };
}

describe("groups of hits", () => {
  it("gather in the document that was found itself, the best first", () => {
    // The file was found and holds two hits, so both signals are met. Its count is 3, one for
    // itself and one for each text, against 1 for the heading. The lone message gives neither
    // signal, hence no permissive look follows.
    const found = ["folder/file 1/text 2", "folder/file 1", "folder/file 1/heading/text 1", "chat/message"];
    expect(group(found.map((path) => row(path)))).toMatchObject({
      clusters: ["The file 1: text 2, text 1"],
      permissive: [],
      ambiguousMiddle: false,
      limitations: [],
    });
  });

  // Each case meets one signal only. The file was found but holds one hit, while the other anchors
  // hold two hits but were not found. Where heading and file both count 2, the deeper heading
  // wins; where two headings count 1 each, their file wins with 2.
  it.each([
    ["a chat that only holds hits", ["chat/message 1", "chat/message 2"], "The chat: message 1, message 2"],
    ["a document with one hit", ["file", "file/text"], "The file: text"],
    [
      "the section that all hits are in",
      ["file/heading 1/text 1", "file/heading 1/text 2"],
      "The heading 1: text 1, text 2",
    ],
    [
      "the document, not its folder and not another document",
      ["folder/file 1/heading 1/text 1", "folder/file 1/heading 2/text 2", "folder/file 2/text 3"],
      "The file 1: text 1, text 2",
    ],
  ])("are offered, but not made, for %s", (_, paths, expected) => {
    const { clusters, permissive, ambiguousMiddle } = group(paths.map((path) => row(path)));
    expect({ clusters, permissive, ambiguousMiddle }).toEqual({
      clusters: [],
      permissive: [expected],
      ambiguousMiddle: true,
    });
  });

  // Single hits are neither dense nor below a found block, and three files in a folder have no
  // anchor because a folder is never one.
  it.each([
    ["lone hits", ["file 1", "file 2/text", "chat/message"]],
    ["files in a folder", ["folder/file 1", "folder/file 2", "folder/file 3"]],
    ["nothing", []],
  ])("are not made of %s", (_, paths) => {
    const result = group(paths.map((path) => row(path)));
    expect(result).toMatchObject({ clusters: [], permissive: [], ambiguousMiddle: false, limitations: [] });
  });

  it("never span datastores", () => {
    // Taken together, the found file would have two texts and make a cluster. Apart, each has one,
    // which is enough only for the permissive look.
    const found = [row("file"), row("file/text 1"), row("file", 2), row("file/text 2", 2)];
    expect(group(found)).toMatchObject({
      clusters: [],
      permissive: ["The file: text 1", "The file: text 2"],
    });
  });

  it("are left out where a block above the hits is missing", () => {
    const texts = ["file/text 1", "file/text 2"];
    const found = [...texts.map((path) => row(path)), ...texts.map((path) => row(path, 2))];
    // Only the second datastore has its file, so only its texts are grouped. The gap in the first
    // is reported but doesn't spoil the other.
    const result = group(found, [row("file", 2)]);
    expect(result).toMatchObject({ permissive: ["The file: text 1, text 2"] });
    expect(result.limitations).toEqual(["ancestor-preload-partial"]);
    expect(group(found, [])).toMatchObject({ permissive: [], limitations: ["ancestor-preload-partial"] });
  });

  it("are left out when the blocks above the hits can't be read", () => {
    const logger = { warn: vi.fn() };
    const loadAncestors = () => {
      throw new Error("locked");
    };
    // The row needs a block above it, as the loader isn't called when no ancestor is wanted.
    const rows = [row("file/text 1")];
    const pass = runClusterPass({ rows, scores: new Map(), loadAncestors, failureMessage: "Lost", logger });
    expect(pass).toMatchObject({ clusters: [], limitations: ["ancestor-preload-failed"] });
    expect(logger.warn).toHaveBeenCalledWith("Lost", { error: "locked" });
  });
});

// In the second case the cut at 80 units ends in a space, which is trimmed. In the third it splits
// the ship, whose first half is dropped. Both leave 79 letters before the ellipsis.
it.each([
  ["\n \n  # A heading  \nText", "# A heading"],
  [`${"x".repeat(79)} ${"y".repeat(20)}`, `${"x".repeat(79)}…`],
  [`${"x".repeat(79)}🚢 ahoy`, `${"x".repeat(79)}…`],
  [" \n\t", null],
  [null, null],
])("takes for the title of %j its first line", (content, title) => {
  expect(clusterAnchorTitle(content)).toBe(title);
});

it.each(["null", "", "[1]", "{broken", '{"entity":{"type":7},"shape":"folder"}', null])(
  "tells nothing of a block whose metadata is %j",
  (metadata) => {
    expect(parseEntityAndShape(metadata)).toEqual({ entity: null, shape: [] });
  },
);
