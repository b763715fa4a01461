/*
 * Runs Evernote elements through the registry as source-documents.ts fills it; that import is
 * there for its side effect alone. Going through the registry also shows that no transformer
 * registered earlier takes these elements. The table pairs each node with its annotation type and
 * attributes.
 */
import { expect, it } from "vitest";
import type { SyntaxNode } from "../../syntax-node.ts";
import { TransformerRegistry } from "../../transformer-registry.ts";
import "../../source-documents.ts";

const element = (name: string, attributes?: object, children?: readonly SyntaxNode[]): SyntaxNode =>
  ({ type: "enmlElement", name, attributes, children }) as SyntaxNode;

/**
 * Upper case here checks that element names are matched without regard to it.
 */
const code = element("CODE", { class: "language-sql" });

it.each([
  [element("DIV"), "paragraph", {}],
  [element("h3"), "heading", { level: 3 }],
  [element("ol"), "ordered_list", { start: 1 }],
  [element("ol", { start: 4 }), "ordered_list", { start: 4 }],
  [element("ol", { start: "x" }), "ordered_list", { start: null }],
  [element("li"), "list_item", { markerType: "bullet" }],
  [element("en-todo"), "list_item", { markerType: "checkbox", isChecked: false }],
  [element("pre", {}, [code]), "code_block", { language: "sql" }],
  [element("pre", { class: "a language-js" }, [code]), "code_block", { language: "js" }],
  [element("th"), "table_cell", { isHeader: true }],
  [element("a"), "link", { url: "" }],
  [element("span", { class: "", style: "color:red" }), "styled_span", { style: "color:red" }],
  [element("img"), "image", { src: "" }],
  [
    element("img", {
      src: "a",
      width: 9,
      height: "20%",
      style: "WIDTH: 1in; width:auto; border-radius:4px 8px",
    }),
    "image",
    { src: "a", width: 96, borderRadius: 4 },
  ],
  [
    { type: "enMedia", attributes: { hash: "f" }, resource: {} } as SyntaxNode,
    "evernote_media",
    { hash: "f" },
  ],
  [element("en-crypt", { hint: "dog" }), "evernote_crypt", { hint: "dog" }],
])("%j is marked as %s", (node, type, attributes) => {
  // The toEqual matcher passes over keys that are undefined, so the table lists only attributes
  // with a value.
  expect(TransformerRegistry.transform(node, 0, 1)).toEqual({
    type: `-kestrune-${type}`,
    start: 0,
    end: 1,
    attributes,
  });
});

// Names must match whole, so "h10" is not taken for "h1".
it.each(["h7", "h10", "thead"])("%s is not marked", (name) => {
  expect(TransformerRegistry.canTransform(element(name))).toBe(false);
});
