/*
 * Checks how the entities in a block's metadata become details of its media. One group of cases
 * resolves media that the text already shows, another appends media to a text without a tree, and
 * the last picks the kind of node from the entity type and the MIME type. The first group shares
 * one metadata object, so its cases differ only in the attributes by which an annotation finds its
 * entity.
 */
import { describe, expect, it } from "vitest";
import { BLOCK_MARKER } from "./annotation-types.ts";
import { appendMetadataMediaAnnotations } from "./append-metadata-media-annotations.ts";
import { mediaNodeKindForEntity } from "./augment-tree-with-metadata-media.ts";
import { resolveMediaAnnotations } from "./resolve-media-annotations.ts";

/**
 * This entity can be found by its asset URI, its attachment identifier or its digest. The size of
 * 0 is there to show that a zero is passed on and not taken for a missing value.
 */
const properties = {
  resource_uri: "res://1.png",
  asset_uri: "local-asset://word/1",
  attachment_identifier: "att-1",
  sha256: "sha-1",
  filename: "stored.png",
  size_bytes: 0,
  dimensions: { width: 4, height: 3 },
};
const metadata = {
  component_entities: [
    { component_id: "a", entity_type: "Image", entity_properties: properties },
    {
      component_id: "b",
      entity_type: "Image",
      entity_properties: { resource_uri: "res://2.png", asset_uri: "photos/2.png", filename: "2.png" },
    },
  ],
};
/**
 * What a match adds: the nested dimensions come out as a flat width and height. The filename is
 * left out here because an annotation with a name of its own, like "own.png", keeps it.
 */
const stored = { resource_uri: "res://1.png", sha256: "sha-1", size_bytes: 0, width: 4, height: 3 };

describe("media annotations", () => {
  it.each([
    [
      "an asset with a known digest",
      { src: "local-asset://word/1", sha256: "sha-1" },
      { ...stored, filename: "stored.png" },
    ],
    [
      "an asset with another digest",
      { src: "local-asset://word/1", sha256: "x" },
      { resource_uri: "res://1.png" },
    ],
    ["an attachment", { attachmentIdentifier: "att-1", filename: "own.png" }, stored],
    [
      "a digest",
      { src: "local-asset://lost", sha256: "sha-1", width: 9 },
      { ...stored, width: 9, filename: "stored.png" },
    ],
    ["a link", { src: "photos/2.png" }, { resource_uri: "res://2.png", filename: "2.png" }],
    ["nothing known", { src: "http://x/1.png" }, {}],
  ])("get the details of the resource stored for %s", (_, attributes, added) => {
    // Values that an annotation already has win over stored ones: a width of 9 stays 9, while the
    // height of 3 is filled in. When the digests differ, only the resource URI is added.
    const media = { type: "-kestrune-media", start: 0, end: 1, attributes };
    expect(resolveMediaAnnotations([media], metadata)).toEqual([
      { ...media, attributes: { ...attributes, ...added } },
    ]);
  });

  it("are put behind a text that has no tree", () => {
    const entity = (entity_properties: object) => ({
      entity_type: "Image",
      source: "metadata",
      entity_properties,
    });
    // The third entity comes from the content, so it gets no marker. Of the two names of the
    // first, file_name gives the alt text.
    const added = appendMetadataMediaAnnotations("text", [], {
      component_entities: [
        entity({ resource_uri: "res://1", file_name: "a", filename: "b" }),
        entity({ asset_uri: "local-asset://2" }),
        { ...entity({}), source: "content" },
      ],
    });
    // The text has 4 characters, so the two markers stand at 4 and 5, and each is covered by a
    // parse token and a media annotation.
    expect(added.content).toBe(`text${BLOCK_MARKER}${BLOCK_MARKER}`);
    expect(added.annotations).toEqual([
      { type: "-atjson-parse-token", start: 4, end: 5, attributes: { reason: "metadata_media" } },
      {
        type: "-kestrune-media",
        start: 4,
        end: 5,
        attributes: { src: "res://1", alt: "a", resource_uri: "res://1" },
      },
      { type: "-atjson-parse-token", start: 5, end: 6, attributes: { reason: "metadata_media" } },
      { type: "-kestrune-media", start: 5, end: 6, attributes: { src: "local-asset://2", alt: "Image" } },
    ]);
  });

  // The case of the MIME type doesn't matter, and a Pdf stays a file even with the type of an
  // image.
  it.each([
    ["Pdf", "image/png", "file"],
    ["File", undefined, "file"],
    ["File", "VIDEO/mp4", "video"],
    ["File", "text/plain", "file"],
    ["Sticker", undefined, "image"],
  ])("of a %s with the type %s show it as %s", (entityType, mimeType, kind) => {
    expect(mediaNodeKindForEntity(entityType, mimeType)).toBe(kind);
  });
});
