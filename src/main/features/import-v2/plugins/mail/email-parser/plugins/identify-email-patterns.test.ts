/*
 * Checks which patterns the plugin finds in short mails, in what order, and how they decide
 * whether a mail is a reply or a forward.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { identifyEmailPatterns } from "./identify-email-patterns.ts";

function detect(html: string) {
  const { patterns, context } = transformHtml(html, identifyEmailPatterns()).metadata;
  return {
    found: patterns.map(({ type, confidence, content }) => `${type} ${confidence} ${content}`),
    context,
  };
}

// The first text is reported three times, by the paragraph and by two elements around it. It gets
// 0.8 because "best regards" is tried before "thanks", which would give 0.6. In lower case the İ
// takes two code units, so content cut by lower-case offsets would be shifted.
it.each([
  ["<p>Thanks, İ. Best regards", Array(3).fill("signature 0.8 Thanks, İ. Best regards")],
  ["<div class='x moz-signature'>A</div>", ["signature 0.7 A"]],
  ["<div class=gmail_quote>a<blockquote>b</blockquote></div>", ["quote 0.95 ab", "quote 0.9 b"]],
  ["<img src=a><img src=b>", ["tracking 0.7 [tracking element]", "tracking 0.7 [tracking element]"]],
])("finds in %s what it is made of", (html, expected) => {
  expect(detect(html).found).toEqual(expected);
});

// Only the second div holds both "on " and "wrote:", and reply content is given in lower case. No
// single paragraph holds all three headers, so just the two elements around them report a header,
// which does not make the mail a forward.
it("tells replies and forwarded mails", () => {
  const reply = detect("<div>On 2 May Bob</div><div>On 3 May Ann WROTE:</div>");
  expect(reply.found).toEqual(["reply 0.7 on 3 may ann wrote:"]);
  expect(reply.context).toMatchObject({ isReply: true, isForward: false });
  const headers = detect("<p>From: a</p><p>Sent: b</p><p>To: c</p>");
  expect(headers.found).toEqual(Array(2).fill("header 0.85 From: aSent: bTo: c"));
  expect(headers.context.isForward).toBe(false);
  expect(detect("<p>FWD: news").context.isForward).toBe(true);
});

// The blockquote yields nothing with quotes switched off, so the caller's pattern alone makes this
// mail a reply.
it("puts a caller's own patterns first", () => {
  const own = { type: "reply", confidence: 1, content: "x", location: { start: 0, end: 1 } };
  const plugin = identifyEmailPatterns({ customPatterns: [own], detectQuotes: false });
  const { patterns, context } = transformHtml("<blockquote>a</blockquote>", plugin).metadata;
  expect(patterns).toEqual([own]);
  expect(context.isReply).toBe(true);
});
