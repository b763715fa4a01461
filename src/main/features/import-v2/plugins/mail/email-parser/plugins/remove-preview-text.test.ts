/*
 * Checks which inline styles make the plugin remove an element, and which similar ones must not.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { removePreviewText } from "./remove-preview-text.ts";

// Three are counted: the two divs and the element inside the second, although that one would
// vanish with its parent anyway.
it.each([
  "display:none",
  "color:red; display: none !important",
  "visibility: hidden",
  "mso-hide:all",
  "font-size:0",
  "font-size: 0px;",
  "font-size:1px",
  "opacity:0.0",
  "max-height: 0px; overflow: hidden",
])("takes out what is hidden by %s", (style) => {
  const mail = `<p>a</p><div style="${style}">b</div><div style="${style}"><i style="${style}">c</i></div>d`;
  const { html, metadata } = transformHtml(mail, removePreviewText());
  expect(html).toBe("<p>a</p>d");
  expect(metadata.previewTextRemoval).toEqual({ elementsRemoved: 3 });
});

// A size such as 0.9em begins with a zero but isn't one. A height of 0 hides nothing without
// hidden overflow, and line-height isn't looked at. Values are compared in lower case only, so
// NONE doesn't match.
it.each([
  "font-size:0.9em",
  "font-size:10px",
  "opacity:0.8",
  "line-height:0; overflow:hidden",
  "height:0",
  "display:NONE",
])("leaves what can be read with %s", (style) => {
  expect(transformHtml(`<p style="${style}">a</p>`, removePreviewText()).html).toContain("a</p>");
});

// The 13px inside makes the outer div legible, so it stays despite its own 0. The second paragraph
// has nothing legible in it and goes.
it("leaves columns without a font size whose texts have one", () => {
  const mail = "<div style='font-size:0'><p style='font-size:13px'>a</p><p style='font-size:0'>b</p></div>";
  const { html } = transformHtml(mail, removePreviewText());
  expect(html).toBe('<div style="font-size:0"><p style="font-size:13px">a</p></div>');
});

it("leaves buttons that are hidden from Outlook alone", () => {
  const mail = "<a style='mso-hide:all'>Confirm</a>";
  expect(transformHtml(mail, removePreviewText()).html).toBe('<a style="mso-hide:all">Confirm</a>');
});
