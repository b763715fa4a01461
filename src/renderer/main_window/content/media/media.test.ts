/*
 * Checks how attributes become a media file and when the rules let that file be shown at once. The
 * rule tests follow one path: a plain setting goes through `withMediaShown` or
 * `withAllMediaShown`, and `isShownAtOnce` is asked about the result. Those helpers return new
 * settings, so a test can still question the one it began with.
 */
import { describe, expect, it } from "vitest";
import { describeKind, readMediaFile } from "./media-file.ts";
import { isShownAtOnce, withAllMediaShown, withMediaShown } from "./media-rule.ts";

describe("readMediaFile", () => {
  // Each row is a title, the attributes and the fields to find. The HEIC row depends on order: the
  // ending of the address gives "image/heic" before `mediaType` is looked at, and that type maps
  // to "file". "sea #1.jpg" stays a picture because names, unlike addresses, aren't cut at "#".
  it.each([
    [
      "a stored picture",
      { src: "x.png", resource_uri: "res://ab12.png", filename: "loaf.png", width: 960, height: 640 },
      {
        kind: "picture",
        storedUri: "res://ab12.png",
        name: "loaf.png",
        dimensions: { width: 960, height: 640 },
      },
    ],
    [
      "a picture on the internet",
      { src: "https://a.example/p", mediaType: "image", alt: "a pixel" },
      { kind: "picture", remoteUrl: "https://a.example/p", storedUri: undefined, name: "a pixel" },
    ],
    [
      "a type that the browser can't draw",
      { src: "res://ab.heic", mediaType: "image" },
      { kind: "file", mimeType: "image/heic" },
    ],
    [
      "an address that would lead out of the vault's files",
      { src: "res://../../etc/passwd" },
      { storedUri: undefined, remoteUrl: undefined },
    ],
    ["a picture whose name has signs of addresses", { filename: "sea #1.jpg" }, { kind: "picture" }],
    [
      "a picture within a text",
      { src: "data:image/GIF;base64,R0lG" },
      { kind: "picture", mimeType: "image/gif" },
    ],
    ["a type that every object has", { filename: "a", type: "constructor/x" }, { kind: "file" }],
    ["a page that pretends to be a picture", { src: "data:text/html,<script>" }, { data: undefined }],
  ])("reads %s", (_, attributes, expected) => {
    // Compares just the fields a row lists; one listed as undefined must really be undefined.
    expect(readMediaFile(attributes)).toMatchObject(expected);
  });

  it("names unknown files by their ending", () => {
    // Without a filename the name falls back to "File", which has no ending, so "xlsx" comes from
    // the stored address.
    expect(describeKind(readMediaFile({ src: "res://ab.xlsx", mediaType: "document" }))).toBe("XLSX file");
  });
});

it("shows media of a source at once when the user wants it, the type is allowed and the file not too large", () => {
  const off = { enabled: false, paths: [], allowedTypes: ["image/*"] };
  const setting = { default: off, datasources: { chatgpt: off, claude: off } };
  const picture = { mimeType: "image/png", sizeBytes: 1000 };
  const rendering = withMediaShown(setting, "chatgpt");
  expect(isShownAtOnce(setting, "chatgpt", picture)).toBe(false);
  expect(isShownAtOnce(rendering, "chatgpt", picture)).toBe(true);
  expect(isShownAtOnce(rendering, "claude", picture)).toBe(false);
  // No size is given, which counts as 0 bytes, so the type alone refuses the video.
  expect(isShownAtOnce(rendering, "chatgpt", { mimeType: "video/mp4" })).toBe(false);
  // The rule has no `maxSize`, so the limit is 10 MiB: 11,534,336 bytes are more than 10,485,760.
  expect(isShownAtOnce(rendering, "chatgpt", { ...picture, sizeBytes: 11 * 1024 * 1024 })).toBe(false);
});

it("all media are switched on for each kind of source, also for those that the setting doesn’t name", () => {
  const rule = (enabled: boolean) => ({
    enabled,
    paths: ["kept"],
    allowedTypes: ["image/*"],
    isChosen: true,
  });
  const setting = { default: rule(false), datasources: { telegram: rule(false), chatgpt: rule(true) } };
  const rendering = withAllMediaShown(setting);
  // "evernote" has no rule of its own and passes through the switched-on default.
  for (const name of ["telegram", "chatgpt", "evernote"]) {
    expect(isShownAtOnce(rendering, name, { mimeType: "image/png" })).toBe(true);
  }
  expect(withAllMediaShown(rendering, false)).toEqual({
    default: rule(false),
    datasources: { telegram: rule(false), chatgpt: rule(false) },
  });
});

it("shows the pictures of notes at once until the user switches them off", () => {
  const off = { enabled: false, paths: [], allowedTypes: ["image/*"] };
  const setting = { default: off, datasources: { textFolders: off } };
  const picture = { mimeType: "image/png" };
  // "markdown" finds its rule under `textFolders`. That rule is off but lacks `isChosen`, so the
  // exception for notes applies; both switches below set `isChosen` and end it.
  expect(isShownAtOnce(setting, "markdown", picture)).toBe(true);
  expect(isShownAtOnce(withMediaShown(setting, "markdown", false), "markdown", picture)).toBe(false);
  expect(isShownAtOnce(withAllMediaShown(setting, false), "markdown", picture)).toBe(false);
});
