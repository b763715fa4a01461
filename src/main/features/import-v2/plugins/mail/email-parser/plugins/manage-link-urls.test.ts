/*
 * Checks the link catalogue with its statistics, and the HTML that each strategy leaves.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { manageLinkUrls } from "./manage-link-urls.ts";

// The paragraph is 99 + 2 + 4 = 105 code units long. A cut at 100 would split the emoji, so its
// first half is dropped and 99 letters remain before the dots. The second host merely ends in the
// same letters as a tracking domain and doesn't count, and the anchor without an address is not
// listed.
it("catalogues links with what stands around them", () => {
  const { metadata } = transformHtml(
    `<p>${"x".repeat(99)}😀<a href=https://go.list-manage.com/1 title=T>here</a></p>` +
      "<p><a name=top></a><a href=https://notlist-manage.com/optout>Stop</a></p>",
    manageLinkUrls(),
  );
  expect(metadata.extractedLinks).toEqual([
    {
      url: "https://go.list-manage.com/1",
      text: "here",
      title: "T",
      position: 0,
      context: `${"x".repeat(99)}...`,
      isTracking: true,
      isUnsubscribe: false,
    },
    {
      url: "https://notlist-manage.com/optout",
      text: "Stop",
      position: 1,
      context: "Stop",
      isTracking: false,
      isUnsubscribe: true,
    },
  ]);
  expect(metadata.linkStatistics).toEqual({ totalLinks: 2, trackingLinks: 1, unsubscribeLinks: 1 });
});

// "neutralize" replaces an existing rel, whereas "keep" adds to it. The attribute order differs
// between the two neutralized links because a rel that is already there keeps its place. The full
// stop after the links shows that the text around them survives.
it.each([
  [{ strategy: "catalog" }, '<a href="u" rel="nofollow">a<b>b</b></a><a href="v">c</a>'],
  [{ strategy: "remove" }, "a<b>b</b>c"],
  [{ strategy: "remove", preserveLinkText: false }, ""],
  [
    { strategy: "neutralize" },
    '<a href="#" rel="noopener noreferrer" dataOriginalHref="u">a<b>b</b></a>' +
      '<a href="#" dataOriginalHref="v" rel="noopener noreferrer">c</a>',
  ],
  [
    { strategy: "keep", addReferrerPolicy: false },
    '<a href="u" rel="nofollow noopener noreferrer">a<b>b</b></a><a href="v" rel="noopener noreferrer">c</a>',
  ],
] as const)("changes links as %j says", (options, expected) => {
  const mail = "<a href=u rel=nofollow>a<b>b</b></a><a href=v>c</a>.";
  expect(transformHtml(mail, manageLinkUrls(options)).html).toBe(`${expected}.`);
});
