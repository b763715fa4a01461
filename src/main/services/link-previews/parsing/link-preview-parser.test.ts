import { describe, expect, it } from "vitest";
import { LinkPreviewParser } from "./link-preview-parser.ts";
import { readPage } from "./read-page.ts";

const URL = "https://site.example/news/1";
const meta = (key: string, content: string) => `<meta property="${key}" content="${content}">`;
const data = (value: object) => `<script type="application/ld+json">${JSON.stringify(value)}</script>`;

describe("of a page", () => {
  it.each([
    ["nothing", "", { title: "site.example", extractionMethod: "html" }],
    ["a title", "<title> A \n title </title><h1>B</h1>", { title: "A title", extractionMethod: "html" }],
    [
      "what it tells other sites",
      `<title>A</title>${meta("og:title", "B")}${meta("og:site_name", "Site")}${meta("twitter:title", "C")}`,
      { title: "B", siteName: "Site", extractionMethod: "opengraph" },
    ],
    [
      "what it tells search engines",
      `<script type="application/ld+json">{broken</script>${data([
        { "@type": "Organization", name: "Not the page" },
        { "@type": ["NewsArticle"], headline: "H", author: [{ name: "Ada" }], image: { url: "/a.png" } },
      ])}`,
      {
        title: "H",
        author: "Ada",
        type: "NewsArticle",
        extractionMethod: "jsonld",
        image: { sourceUrl: "https://site.example/a.png", source: "jsonld" },
      },
    ],
    [
      "pictures with their sizes",
      `${meta("og:image:width", "1")}${meta("og:image", "javascript:1")}${meta("og:image:width", "2")}
      ${meta("og:image", "b.png")}${meta("og:image:width", "300")}${meta("og:image", "c.png")}`,
      { image: { sourceUrl: "https://site.example/news/b.png", source: "opengraph", width: 300 } },
    ],
    [
      "its icon",
      `<link rel="shortcut icon" href="/old.ico"><link rel="apple-touch-icon" href="/new.png">`,
      { favicon: { sourceUrl: "https://site.example/new.png" } },
    ],
  ])("it finds %s", async (_what, html, expected) => {
    expect(await readPage({ html, url: URL })).toMatchObject(expected);
  });

  it("it keeps a description of 600 characters at most", async () => {
    const { description } = await readPage({ html: meta("description", "word ".repeat(200)), url: URL });
    expect(description?.length).toBeGreaterThan(590);
    expect(description?.length).toBeLessThanOrEqual(600);
  });
});

const parse = (html: string) =>
  new LinkPreviewParser().parse({
    html,
    id: "1",
    sourceUrl: "site.example",
    finalUrl: URL,
    fetchedAt: "2026-01-01T00:00:00.000Z",
    resolveAddresses: async (host) => [host === "inside.example" ? "192.168.1.1" : "93.184.215.14"],
  });

it("takes over the address that a page gives itself only where it leads to the web", async () => {
  const canonical = `<link rel="canonical" href="/news/one#top">`;
  const preview = await parse(meta("og:url", "http://inside.example/") + canonical);
  expect(preview).toMatchObject({ status: "ready", canonicalUrl: "https://site.example/news/one" });
  expect(preview.rawMetadata).toBeUndefined();
  expect((await parse(meta("og:url", "http://127.0.0.1/"))).canonicalUrl).toBe(URL);
});

it("ends with a page that is made to take without end, and reads the next", { timeout: 30_000 }, async () => {
  await expect(parse("<div>".repeat(250_000))).rejects.toThrow();
  expect(await parse("<title>Next</title>")).toMatchObject({ title: "Next" });
});
