/*
 * Checks Roam's transformers through the registry, from a raw node to the stored annotation and
 * the view for the UI. No transformer class is named here, so the tests rely on what the imports
 * load into the registry. The table covers how addresses are built; the last test covers fields
 * that a node lacks.
 */
import { expect, it } from "vitest";
import type { SyntaxNode } from "../../syntax-node.ts";
import { TransformerRegistry } from "../../transformer-registry.ts";
import "../../source-documents.ts";

/**
 * The last segment is the datastoreId from data below, so the two must change together.
 */
const ADDRESS = "kestrune://internal/3";
const data = { datastoreId: "3" };

// A row holds the node type, its fields, the annotation type without its prefix, and the
// attributes to look for.
it.each([
  [
    "roamWikilink",
    { pageName: "Two  Words" },
    "link",
    { url: `${ADDRESS}/root/two-words`, title: "Two  Words" },
  ],
  ["roamAlias", { target: "Two Words" }, "link", { url: `${ADDRESS}/root/Two%20Words` }],
  ["roamAlias", { target: "u1", targetType: "block" }, "link", { url: `${ADDRESS}/block/u1` }],
  [
    "roamBlockReference",
    { blockUid: "u1" },
    "transclusion",
    { target: `${ADDRESS}/block/u1`, renderHint: "inline" },
  ],
  [
    "roamEmbed",
    { embedTarget: "((u1))" },
    "transclusion",
    { target: `${ADDRESS}/block/u1`, renderHint: "block" },
  ],
  [
    "roamEmbed",
    { embedTarget: "https://youtu.be/x", embedType: "youtube" },
    "transclusion",
    { target: "https://youtu.be/x" },
  ],
  ["roamTag", { tag: "a" }, "roam_tag", { tag: "a", isMultiWord: false }],
  ["roamComponent", {}, "roam_component", { componentName: "", parameters: {} }],
])("%s with %j is stored as %s", (type, fields, annotation, attributes) => {
  const node = { type, ...fields, data } as SyntaxNode;
  // toMatchObject ignores further members, so rows may leave out attributes such as displayText.
  expect(TransformerRegistry.transform(node, 0, 1)).toMatchObject({
    type: `-kestrune-${annotation}`,
    attributes,
  });
  // Roam nodes must count as custom even where they are stored as a common type such as "link".
  expect(TransformerRegistry.isCustomNode(node)).toBe(true);
  expect(TransformerRegistry.extractCustomNodeForUI(node)).toMatchObject({ type });
});

it("leaves out what a node doesn't tell", () => {
  const attributesOf = (node: object) => TransformerRegistry.transform(node as SyntaxNode, 0, 1)?.attributes;
  // toEqual treats undefined members as missing, but an undefined result, as from an unknown type,
  // would still fail.
  expect(attributesOf({ type: "roamHighlight", data })).toEqual({});
  expect(attributesOf({ type: "roamAttribute", key: "A" })).toEqual({ key: "A", rawValue: "" });
  expect(
    attributesOf({ type: "roamAttribute", data: { platform: { valueContains: { tags: true } } } }),
  ).toMatchObject({ valueContains: { hasTags: true, hasWikilinks: false, hasText: false } });
  expect(
    attributesOf({ type: "roamAlias", target: "a", data: { platform: { isInternal: false } } }),
  ).toMatchObject({ url: "a" });
});
