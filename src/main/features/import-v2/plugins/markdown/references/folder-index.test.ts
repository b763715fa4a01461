/*
 * Checks that a path spelled to the letter wins over its twin, and that the first listed one
 * answers a spelling that fits neither.
 */
import { expect, it } from "vitest";
import { FolderIndex } from "./folder-index.ts";

it("finds the very file that a link names, also beside one that differs only by the case", () => {
  const index = new FolderIndex(["img/IMG_1.JPG", "img/IMG_1.jpg"]);
  const links = ["img/IMG_1.JPG", "img/IMG_1.jpg", "img/img_1.jpg"];
  expect(links.map((link) => index.find(link, "note.md"))).toEqual([
    "img/IMG_1.JPG",
    "img/IMG_1.jpg",
    "img/IMG_1.JPG",
  ]);
  expect(index.find("IMG_1.jpg", "img/note.md")).toBe("img/IMG_1.jpg");
});
