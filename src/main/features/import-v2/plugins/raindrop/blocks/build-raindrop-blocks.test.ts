import { expect, it } from "vitest";
import { buildRaindropBlocks } from "./build-raindrop-blocks.ts";
import { deriveUrlProperties } from "./derive-url-properties.ts";
import type { RaindropBookmark } from "./raindrop-bookmark.ts";
import { RaindropContainerDateAccumulator } from "./raindrop-container-date-accumulator.ts";
import { parseRaindropDate } from "./raindrop-dates.ts";

const EPOCH = new Date(0);
const [MAY, JUNE, JULY] = ["2024-05-01", "2024-06-01", "2024-07-01"].map((day) => `${day}T08:00:00.000Z`);

const bookmark = (id: string, more: Partial<RaindropBookmark> = {}): RaindropBookmark => ({
  id,
  title: id,
  note: "",
  excerpt: "",
  url: `https://example.com/${id}`,
  folderPath: [],
  tags: [],
  created: MAY!,
  cover: "",
  highlights: "",
  favorite: false,
  sourceMode: "csv",
  ...more,
});

function build(...bookmarks: RaindropBookmark[]) {
  const accumulator = new RaindropContainerDateAccumulator("csv", "root");
  const blocks = [...buildRaindropBlocks(bookmarks, { sourceMode: "csv", accumulator })];
  return { blocks, containers: accumulator.buildContainerBlocks("All", EPOCH) };
}

it("gives each folder its parent, its depth and the time span of all below it", () => {
  const { blocks, containers } = build(
    bookmark("a", { folderPath: ["Work", "Clients", "A"] }),
    bookmark("b", { folderPath: ["Work", "Clients", "B"], created: JUNE!, lastUpdate: JULY }),
    bookmark("c", { created: "yesterday" }),
  );
  const nameOf = (uid: string | null) =>
    containers.find(({ source_uid }) => source_uid === uid)?.content ?? null;
  expect(
    containers.map(({ content, container, sequence, ctime, mtime }) => [
      content,
      nameOf(container),
      sequence,
      ctime.toISOString(),
      mtime.toISOString(),
    ]),
  ).toEqual([
    ["All", null, 0, EPOCH.toISOString(), JULY],
    ["Work", "All", 0, MAY, JULY],
    ["Clients", "Work", 1, MAY, JULY],
    ["A", "Clients", 2, MAY, MAY],
    ["B", "Clients", 2, JUNE, JULY],
  ]);
  expect(blocks.map(({ container, sequence }) => [nameOf(container), sequence])).toEqual([
    ["A", 0],
    ["B", 1],
    ["All", 2],
  ]);
  expect(build().containers).toMatchObject([{ content: "All", ctime: EPOCH, mtime: EPOCH }]);
});

it("puts excerpt, note and highlights below their bookmark", () => {
  const highlightItems = [
    { id: "1", text: "First" },
    { id: "2", text: "  " },
    { id: "3", text: "Second", note: "Why", created: JUNE, link: "https://other.example", tags: ["own"] },
  ];
  const { blocks } = build(bookmark("a", { excerpt: "About", note: "Mine", tags: ["t"], highlightItems }));
  expect(blocks.map(({ content, container, sequence }) => [content, container, sequence])).toEqual([
    ["a", "root", 0],
    ["About", "raindrop:bookmark:a", 1],
    ["Mine", "raindrop:bookmark:a", 2],
    ["First", "raindrop:bookmark:a", 3],
    ["Second", "raindrop:bookmark:a", 4],
    ["Why", "raindrop:bookmark:a:highlight:3", 1],
  ]);
  expect(blocks[3]).toMatchObject({
    ctime: new Date(MAY!),
    metadata: {
      entity: { properties: { source_url: "https://example.com/a", highlighted_at: MAY, tags: ["t"] } },
      shape: ["list", "item", "highlight"],
    },
  });
  expect(blocks[4]).toMatchObject({
    ctime: new Date(JUNE!),
    metadata: {
      entity: { properties: { source_url: "https://other.example", tags: ["own"], note: "Why" } },
      shape: ["list", "container", "highlight"],
    },
  });
});

it("describes addresses, and says which is none", () => {
  expect(deriveUrlProperties("HTTPS://WWW.Example.com")).toEqual({
    scheme: "https",
    host: "www.example.com",
    domain: "example.com",
    valid: true,
    normalizedUrl: "https://www.example.com/",
  });
  expect(build(bookmark("a", { url: "no address" })).blocks[0]!.metadata).toMatchObject({
    entity: { properties: { domain: "" } },
    propertyFlags: { hasLink: true },
    processed_data: { url: { valid: false } },
  });
});

it.each([
  ["2024-05-01", "2024-05-01T00:00:00.000Z"],
  ["2024-05-01 08:00:00", MAY],
  ["2024-05-01T10:00:00+02:00", MAY],
  ["05/01/2024", undefined],
  ["2024-13-01", undefined],
  ["", undefined],
])("reads the time %j", (text, expected) => {
  expect(parseRaindropDate(text)?.toISOString()).toBe(expected);
});
