import { expect, it } from "vitest";
import { collectionPath, normalizeRaindropApiItems } from "./normalize-raindrop-api-items.ts";
import { RaindropMultiRaindropsResponseSchema, validateRaindropApiResponse } from "./raindrop-api-records.ts";

const COLLECTIONS = [
  { _id: 1, title: "Work" },
  { _id: 2, title: "Clients", parent: { $id: 1 } },
  { _id: 3, title: "Lost", parent: { $id: 99 } },
  { _id: 4, title: "Round", parent: { $id: 5 } },
  { _id: 5, title: "About", parent: { $id: 4 } },
].map((collection) => ({ parent: null, ...collection }));

it.each([
  [2, ["Work", "Clients"]],
  [3, ["Lost"]],
  [4, ["About", "Round"]],
  [-1, ["Unsorted"]],
  [0, []],
  [undefined, []],
])("finds the folders above collection %s", (id, path) => {
  expect(collectionPath(id, new Map(COLLECTIONS.map((each) => [each._id, each])))).toEqual(path);
});

it("makes one bookmark of each item, however little it tells", () => {
  const answer = {
    items: [
      {
        _id: 1,
        link: "https://a.example",
        title: "",
        excerpt: " x ",
        tags: 7,
        collectionId: 2,
        important: true,
      },
      {
        _id: 2,
        link: "https://b.example",
        title: "B",
        highlights: [{ _id: "h", text: "One" }],
        collectionId: 2,
      },
    ],
  };
  const { items = [] } = validateRaindropApiResponse(
    RaindropMultiRaindropsResponseSchema,
    answer,
    "raindrops",
  );
  const bookmarks = normalizeRaindropApiItems(items, { collections: COLLECTIONS });
  expect(bookmarks).toMatchObject([
    {
      id: "1",
      title: "https://a.example",
      excerpt: "x",
      note: "",
      tags: [],
      created: "",
      highlights: "",
      favorite: true,
      folderPath: ["Work", "Clients"],
      sourceMode: "api",
    },
    { title: "B", highlightItems: [{ id: "h", text: "One" }], favorite: false },
  ]);
  expect(bookmarks[0]).not.toHaveProperty("highlightItems");
});
