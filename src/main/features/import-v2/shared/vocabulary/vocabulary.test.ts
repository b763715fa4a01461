import { describe, expect, it } from "vitest";
import { DATASOURCE_ALIASES } from "../datasource-aliases.ts";
import { createResourceReference } from "./create-resource-reference.ts";
import { detectResourceType } from "./extension-types.ts";
import { extractExtension } from "./extract-extension.ts";
import { computeChildPropertyFlags } from "./markdown-property-flags.ts";
import { PROJECT_DOCUMENT_NODE_METADATA } from "./project-document-nodes.ts";
import { DEFAULT_PROPERTY_FLAGS } from "./property-flags.ts";
import { DocumentShapes } from "./shapes.ts";
import { normalizeHashtags } from "./source-tags.ts";

it("finds a plugin by every exact name of its data source", () => {
  expect(["codex", "codex-local", "pst"].map((name) => DATASOURCE_ALIASES.get(name))).toEqual([
    "codex-local",
    "codex-local",
    "outlook-pst",
  ]);
  expect(DATASOURCE_ALIASES.get("Codex")).toBeUndefined();
});

it("ends a shape with the variants that there are", () => {
  expect(DocumentShapes.entry.email()).toEqual(["document", "entry", "email"]);
  expect(DocumentShapes.entry.email("sent")).toEqual(["document", "entry", "email", "sent"]);
  expect(DocumentShapes.container.note(["web-clip"])).toEqual(["document", "container", "note", "web-clip"]);
});

it("takes only fitting attributes of an editor's node as properties", () => {
  const { heading, orderedList, dataBlock } = PROJECT_DOCUMENT_NODE_METADATA;
  expect(heading.properties({ level: 2 })).toEqual({ heading_level: 2 });
  expect(heading.properties({ level: "2" })).toEqual({});
  expect(orderedList.properties({ start: null })).toEqual({ list_style: "ordered" });
  expect(dataBlock.properties({ sourceId: "a", sourceName: "" })).toEqual({ source_id: "a" });
});

it("keeps hashtags without their mark and case", () => {
  expect(normalizeHashtags(["#Tea", "tea", " ＃Milk", "#"])).toEqual(["tea", "tea", "milk"]);
});

it("knows the kind of a file that only has a path", () => {
  expect(createResourceReference("/export/Photo.JPG", "message-1", { sizeBytes: 3 })).toEqual({
    sourcePath: "/export/Photo.JPG",
    originalName: "Photo.JPG",
    referencedBy: "message-1",
    resourceType: "image",
    sizeBytes: 3,
  });
  expect(createResourceReference("/export/README", "message-1").originalName).toBe("README.bin");
  expect([".mov", ".m4a", ".pdf", ""].map(detectResourceType)).toEqual([
    "video",
    "audio",
    "document",
    "other",
  ]);
  expect(["a.tar.GZ", "b.d/.profile", "c."].map(extractExtension)).toEqual(["gz", undefined, undefined]);
});

describe("the property flags of markdown", () => {
  it.each([
    ["![a](b.png)", "paragraph", { hasImage: true, hasLink: true }],
    ["[a](b.pdf)", "paragraph", { hasDocument: true, hasLink: true }],
    ["![a\n](b)", "paragraph", {}],
    ["{{audio: x}} {{video: y}}", "listItem", { hasAudio: true, hasVideo: true }],
    ["```\n[a](b)\n```", "code", { hasCodeBlock: true }],
  ])("%j in a %s", (content, blockType, flags) => {
    expect(computeChildPropertyFlags(content, blockType)).toEqual({ ...DEFAULT_PROPERTY_FLAGS, ...flags });
  });
});
