/*
 * Checks which form of a mail's body is chosen, and what a reader gets to see of it. The first
 * table covers the order of preference together with the two counters for unwrapped RTF, the
 * second the step from HTML to Markdown.
 */
import { expect, it } from "vitest";
import { BodyResolver } from "./body-resolver.ts";

/**
 * The HTML is a space rather than empty, so every case without HTML also checks that blank HTML is
 * passed over.
 */
const NONE = { bodyHtml: " ", bodyText: "", bodyRtf: "" };
const HTML_IN_RTF =
  String.raw`{\rtf1\ansi\ansicpg1251\fromhtml1 \deff0{\fonttbl{\f0\fcharset204 Arial;}}` +
  String.raw`{\*\htmltag64 <p title="a">}\htmlrtf {\htmlrtf0 \'cf\'f0\u8364?\htmlrtf }\htmlrtf0 {\*\htmltag72 </p>}}`;
const TEXT_IN_RTF = String.raw`{\rtf1\ansi\fromtext \deff0{\fonttbl{\f0\fswiss;}}One\par Two}`;
/**
 * Has the marker, but only after text has begun, so unwrapping is tried, fails and is counted as a
 * failure.
 */
const LATE_MARKER = String.raw`{\rtf1\ansi Hello \fromhtml1 }`;

it.each([
  ["HTML", { bodyHtml: "<p>", bodyText: "text" }, "<p>", "html", [0, 0]],
  ["HTML inside RTF", { bodyText: "text", bodyRtf: HTML_IN_RTF }, '<p title="a">Пр€</p>', "html", [1, 0]],
  ["text inside RTF", { bodyRtf: TEXT_IN_RTF }, "One\nTwo", "text", [1, 0]],
  ["text when the RTF can't be read", { bodyText: "text", bodyRtf: LATE_MARKER }, "text", "text", [0, 1]],
  [
    "RTF when there is nothing else",
    { bodyRtf: String.raw`{\rtf1 a}` },
    String.raw`{\rtf1 a}`,
    "rtf",
    [0, 0],
  ],
  ["no body", {}, "(empty)", "empty", [0, 0]],
])("chooses %s", (_, bodies, content, format, [unwrapped, failed]) => {
  const resolver = new BodyResolver();
  expect(resolver.resolveBody({ ...NONE, ...bodies })).toEqual({ content, format });
  expect(resolver).toMatchObject({ rtfDeEncapsulated: unwrapped, rtfDeEncapsulationFailed: failed });
});

it.each([
  [
    "what a reader of HTML sees",
    "<style>p{}</style><p>Hi <b>Bob</b>, <a href='https://x.org/'>look</a>",
    "Hi **Bob**, [look](https://x.org/)",
    true,
  ],
  [
    "the plain text beside mere pictures",
    "<a href='https://x.org'><img src='https://x.org/a.png' alt=Shop></a>",
    "text",
    false,
  ],
])("gives %s", (_, bodyHtml, text, isMarkdown) => {
  const body = new BodyResolver().readBody({ ...NONE, bodyHtml, bodyText: "text" });
  expect(body).toMatchObject({ text, isMarkdown, format: "html" });
});
