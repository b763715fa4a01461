/*
 * Runs the media plugin over small HTML snippets and compares the HTML, the image catalogue and
 * the counts that come out.
 */
import { expect, it } from "vitest";
import { transformHtml } from "../testing/transform-html.ts";
import { handleExternalMedia } from "./handle-external-media.ts";

// The image b is 1 by 1 and counts as tracking by its size. The beacon is 2 high, but its address
// together with the missing alt text gives it away, hence 2 removed. The image without a source
// goes uncounted, and the last one stays because it has an alt text.
it("catalogues the images that are to be seen, and removes the others", () => {
  const { html, metadata } = transformHtml(
    "x<link rel=stylesheet href=s><img src=a width=40px height=auto><table><tr><td><img src=b width=1 height=1></table>" +
      "<img src=https://e.com/beacon width=1 height=2><img alt=none><img src=https://e.com/pixel alt=Art>",
    handleExternalMedia(),
  );
  expect(html).toBe(
    'x<img src="a" width="40px" height="auto" dataCataloged="true"></img>' +
      '<img src="https://e.com/pixel" alt="Art" dataCataloged="true"></img>',
  );
  expect(metadata.extractedImages).toEqual([
    { src: "a", alt: "", width: 40, isTracking: false, position: 0 },
    { src: "https://e.com/pixel", alt: "Art", isTracking: false, position: 1 },
  ]);
  expect(metadata.imageStatistics).toEqual({ totalImages: 2, trackingPixels: 0, trackingPixelsRemoved: 2 });
});

it("makes kept images safer", () => {
  const { html } = transformHtml(
    "<img src=a>",
    handleExternalMedia({ imageStrategy: "download", downloadImages: true }),
  );
  expect(html).toBe(
    '<img src="a" loading="lazy" referrerPolicy="no-referrer" alt="Image" dataDownloadPending="true"></img>',
  );
});
