import { pack } from "msgpackr";
import { expect, it } from "vitest";
import { ANN, block, type GraphFact, page, toMsgpackBackup } from "../testing/roam-graph.ts";
import { DataProcessor } from "./data-processor.ts";

function process(facts: readonly GraphFact[]) {
  const { transformedData } = new DataProcessor({
    readFileToBuffer: async () => Buffer.alloc(0),
  }).processBuffer(toMsgpackBackup(facts));
  const blocks = Array.from(transformedData.blocks, ({ build }) => build());
  return {
    ...transformedData,
    blocks,
    find: (uid: string) => blocks.find(({ sourceUid }) => sourceUid === uid),
  };
}

const uid = (name: string) => ["^2", name];
const half = (source: string, value: unknown) => ["^ ", "^1", uid(source), "^3", value];
const attributes = (
  owner: string,
  ...pairs: readonly (readonly [block: string, key: string, value: unknown])[]
) =>
  JSON.stringify([
    "~#set",
    pairs.map(([source, key, value]) => [
      half(owner, uid(owner)),
      half(source, uid(key)),
      half(source, value),
    ]),
  ]);

it("gathers blocks without a page, and tells attributes whose they are", () => {
  const { blocks, find, ...graph } = process([
    ...page(2, "Book", 4),
    ...page(3, "Author"),
    ...block(4, "Author:: [[Ann]]", 0, [2]),
    // Only the page's attributes know this one.
    [5, ":block/uid", "block-5"],
    [5, ":block/string", "Year:: 1999"],
    [6, ":block/uid", "block-6"],
    [6, ":block/string", ""],
    // A deleted page still has a place above its block.
    [7, ":block/uid", "gone"],
    [7, ":block/children", 8],
    ...block(8, "Left over", 0, [7]),
    [
      2,
      ":entity/attrs",
      attributes("page-2", ["block-4", "page-3", uid("ann")], ["block-5", "year", " 1999 "]),
    ],
    [9, ":graph/name", "library"],
  ]);
  expect(blocks.map(({ sourceUid, container }) => [sourceUid, container])).toEqual([
    ["page-2", null],
    ["page-3", null],
    ["block-4", "page-2"],
    ["block-8", "gone"],
    ["orphan-root", null],
    ["block-5", "page-2"],
    ["block-6", "orphan-root"],
    ["gone", "orphan-root"],
  ]);
  expect(graph).toMatchObject({ graphName: "library", orphanCount: 2, pageCount: 3 });
  expect(find("orphan-root")?.metadata.entity?.properties).toMatchObject({ child_count: 3 });
  expect(find("page-2")?.metadata.attributeInfo).toEqual([
    {
      attributeBlockUid: "block-4",
      attributeKeyUid: "page-3",
      attributeValue: "ann",
      attributeValueRef: "ann",
    },
    { attributeBlockUid: "block-5", attributeKeyUid: "year", attributeValue: "1999" },
  ]);
  expect(find("block-4")?.metadata).toMatchObject({
    refs: [{ sourceUid: "page-3", type: "attribute" }],
    attributeInfo: [{ type: "attributeOf", attributeKeyUid: "page-3", attributeValue: "ann" }],
  });
  expect(find("block-5")?.metadata.idPath).toEqual(["page-2", "block-5"]);
});

it("tells who wrote a block, and keeps all that the graph says of it", () => {
  const { find, userIdentities } = process([
    ...ANN,
    ...page(2, "Home", 3),
    ...block(3, "![](a.png) {{[[video]]: https://v.example}}", 2, [2]),
    [2, ":page/sidebar", 1],
    [3, ":edit/user", 1],
    [3, ":block/heading", 2],
    // Values may come with their type, and an entity's facts need not stand together.
    [2, ":edit/time", { type: "inst", value: "2024-01-15T00:00:00Z" }],
    [3, ":block/refs", { type: "ref", value: 2 }],
  ]);
  expect(find("page-2")).toMatchObject({
    mtime: new Date("2024-01-15"),
    metadata: {
      original: { ":page/sidebar": 1 },
      entity: { properties: { author: "Ann", child_count: 1, variant: "page" } },
    },
  });
  expect(find("block-3")).toMatchObject({
    sequence: 2,
    metadata: {
      entity: { properties: { updated_by: "Ann", page_title: "Home", variant: "block" } },
      original: { ":block/heading": 2 },
      refs: [{ sourceUid: "page-2", type: "page" }],
      component_entities: [
        { component_id: "comp_image_000", entity_properties: { mime_type: "image/png", alt: null } },
        { component_id: "comp_video_001", entity_properties: { platform: "unknown" } },
      ],
    },
  });
  expect(userIdentities.map(({ sourceUid, content }) => [sourceUid, content])).toEqual([["ann-uid", "Ann"]]);
});

it.each([
  [pack(5), "Failed to decode msgpack: Invalid msgpack structure: expected object"],
  [pack({ db: {} }), "Failed to decode msgpack: Invalid msgpack structure: missing db.eavt array"],
  [pack({ db: { eavt: [[1, 7, "a", 1]], attrs: [] } }), "Unknown attribute ID: 7"],
])("refuses what is no graph", (bytes, message) => {
  const processor = new DataProcessor({ readFileToBuffer: async () => bytes });
  expect(() => processor.processBuffer(bytes)).toThrow(`Failed to process msgpack buffer: ${message}`);
});
