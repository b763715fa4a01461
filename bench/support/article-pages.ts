// Serves saved articles page by page, in a thread of its own: writing them is no work of the importer.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { isMainThread, parentPort, workerData } from "node:worker_threads";
import { seededRandom, ZipfText } from "./zipf-text.ts";

const ARTICLE_LENGTH = 100_000;
const DIFFERENT_ARTICLES = 100;
const PAGE_SIZE = 100;

/** The articles come again under other names. */
export function writeArticles(): readonly string[] {
  // All articles draw from this one source in turn, so a change to the markup that takes more or
  // fewer words alters every text after it.
  const words = new ZipfText(seededRandom(1));
  const paragraph = () =>
    `<p class="text">${words.words(60)} <a href="https://example.org/${words.words(1)}">${words.words(2)}</a> ` +
    `${words.words(40)} <strong>${words.words(2)}</strong>.</p>`;
  const list = () => `<ul>${Array.from({ length: 5 }, () => `<li>${words.words(12)}</li>`).join("")}</ul>`;
  return Array.from({ length: DIFFERENT_ARTICLES }, () => {
    let html = "";
    // Adds whole sections only, so an article ends up at or somewhat above ARTICLE_LENGTH.
    while (html.length < ARTICLE_LENGTH) {
      html += `<section><h2>${words.words(5)}</h2>${paragraph()}${paragraph()}${list()}${paragraph()}</section>`;
    }
    return `<article>${html}</article>`;
  });
}

/**
 * Expects the full list from writeArticles: article 250 has its own id and title but the content
 * at index 50.
 */
export const describeArticle = (index: number, articles: readonly string[]) => ({
  id: `article-${index}`,
  parent_id: null,
  category: "article",
  title: `Article ${index}`,
  tags: {},
  created_at: "2024-05-01T08:00:00Z",
  updated_at: "2024-05-01T08:00:00Z",
  html_content: articles[index % DIFFERENT_ARTICLES],
});

function serve(count: number): void {
  const articles = writeArticles();
  const server = createServer(({ url = "" }, response) => {
    const { pathname, searchParams } = new URL(url, "http://localhost");
    if (pathname === "/api/v2/auth/") {
      response.writeHead(204).end();
      return;
    }
    // The first request has no cursor, and Number(null) is 0. With a count of 250 the pages start
    // at 0, 100 and 200; the last holds 50 articles and a null cursor, which ends the paging.
    const start = Number(searchParams.get("pageCursor"));
    const end = Math.min(start + PAGE_SIZE, count);
    const results = Array.from({ length: end - start }, (_, index) =>
      describeArticle(start + index, articles),
    );
    response.end(JSON.stringify({ count, nextPageCursor: end < count ? `${end}` : null, results }));
  });
  // The port is known only once the server listens, so it is posted to the parent thread from the
  // callback.
  server.listen(0, "127.0.0.1", () => parentPort!.postMessage((server.address() as AddressInfo).port));
}

// Importing this module on the main thread just provides the functions; in a worker, workerData is
// the number of articles.
if (!isMainThread) serve(workerData as number);
