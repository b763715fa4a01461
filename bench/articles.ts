// 20,000 saved articles of 100 kB, fetched from a local server, beside a bare parse of them and a bare insert of their rows.
import { once } from "node:events";
import { rmSync } from "node:fs";
import { Worker } from "node:worker_threads";
import { fromHtml } from "hast-util-from-html";
import { RateLimiterService } from "../src/main/core/errors/rate-limit/rate-limiter-service.ts";
import { RetryHandler } from "../src/main/core/errors/retry-handler.ts";
import { HttpClient } from "../src/main/features/import-v2/pipeline/http-client.ts";
import { StaticCredentialProvider } from "../src/main/features/import-v2/pipeline/static-credential-provider.ts";
import { describeArticle, writeArticles } from "./support/article-pages.ts";
import { benchImporter } from "./support/importer-bench.ts";
import { makeTemporaryFolder } from "./support/temporary-folder.ts";

const ARTICLES = Number(process.argv[2] ?? 20_000);
const MAX_RATIO = 2.5;

const server = new Worker(new URL("./support/article-pages.ts", import.meta.url), { workerData: ARTICLES });
const [port] = await once(server, "message");
process.env.KESTRUNE_READWISE_API_URL = `http://127.0.0.1:${port}`;
const { ReadwiseReaderRemotePlugin } = await import(
  "../src/main/features/import-v2/plugins/readwise/api/reader/readwise-reader-remote-plugin.ts"
);

const folder = makeTemporaryFolder();
await benchImporter({
  plugin: new ReadwiseReaderRemotePlugin(),
  source: { type: "directory", path: folder, recursive: true },
  file: folder,
  conversationCount: ARTICLES,
  conversations: parseArticles(),
  maxRatio: MAX_RATIO,
  megabytes: ARTICLES / 10,
  context: {
    credentials: new StaticCredentialProvider({ "api-key": "token" }),
    httpClient: new HttpClient(),
    rateLimiter: new RateLimiterService(),
    retryHandler: new RetryHandler(),
    abortSignal: new AbortController().signal,
  },
});
await server.terminate();
rmSync(folder, { recursive: true });

async function* parseArticles(): AsyncGenerator<unknown> {
  const articles = writeArticles();
  const texts = articles.map((_, index) => JSON.stringify(describeArticle(index, articles)));
  for (let index = 0; ; index += 1) {
    const article: ReturnType<typeof describeArticle> = JSON.parse(texts[index % texts.length]!);
    yield fromHtml(article.html_content!, { fragment: true });
  }
}
