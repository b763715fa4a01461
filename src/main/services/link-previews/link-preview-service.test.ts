/*
 * Tests how the service batches, caches and retries, with real requests to a local site but a
 * parser that finds the same title on every page. The list of requests that reached the site shows
 * whether an answer came from the cache. The status that the site returns can be changed between
 * calls, so one page can succeed, fail and vanish in turn.
 */
import { expect, it } from "vitest";
import type { LinkPreview } from "../../../../shared/link-previews/link-preview.ts";
import { LinkPreviewService } from "./link-preview-service.ts";
import { startWebSite } from "./testing/web-site.ts";

const HOUR_MS = 3_600_000;

async function startService() {
  const requests: (string | undefined)[] = [];
  // An object, so that a test can change the status while the server is running. /gone answers 404
  // whatever it says.
  const site = { status: 200 };
  const { fetcher, url } = await startWebSite((request, response) => {
    requests.push(request.url);
    response.writeHead(request.url === "/gone" ? 404 : site.status, { "content-type": "text/html" }).end();
  });
  const parse = async ({
    id,
    sourceUrl,
    finalUrl,
    fetchedAt,
    expiresAt,
  }: LinkPreview): Promise<LinkPreview> => ({
    id,
    sourceUrl,
    finalUrl,
    fetchedAt,
    expiresAt,
    title: "A page",
    status: "ready",
    provenance: { extractionMethod: "html", parserVersion: "1" },
  });
  // The parser passes on the identity and times that the service hands it, and adds only the title
  // and the ready status.
  const service = new LinkPreviewService({ fetcher, parser: { parse: parse as never } });
  return { requests, service, site, url };
}

it("makes the previews of many pages, of each page one", async () => {
  const { requests, service, url } = await startService();
  // Six entries give four results: the empty one is skipped and the second /a falls together with
  // the first. The two that can't be fetched get a status of their own and don't fail the batch.
  const { data } = await service.fetchBatch([`${url}/a`, `${url}/b`, "", `${url}/a`, "ada:secret@x", " "]);
  const statuses = [...(data ?? [])].map(([address, { status }]) => [address.replace(url, ""), status]);
  expect(statuses).toEqual([
    ["/a", "ready"],
    ["/b", "ready"],
    ["ada:secret@x", "blocked"],
    [" ", "error"],
  ]);
  // Sorted, because pages fetched side by side may arrive in either order.
  expect(requests.sort()).toEqual(["/a", "/b"]);
  // The nearest numbers outside the range. The error comes back as a value and is not thrown.
  for (const count of [0, 11]) {
    const { error } = await service.fetchBatch([url], count);
    expect(error?.message).toBe("maxConcurrent must be between 1 and 10");
  }
});

it("tries a page that failed again only after its time, or when asked to", async () => {
  const { requests, service, url } = await startService();
  const start = Date.parse("2026-01-01T00:00:00Z");
  const generate = (elapsedMs: number, refresh = false) =>
    service.generate(`${url}/gone`, { now: new Date(start + elapsedMs), refresh });
  expect(await generate(0)).toMatchObject({
    status: "not_found",
    fetchedAt: "2026-01-01T00:00:00.000Z",
    expiresAt: "2026-01-01T01:00:00.000Z",
  });
  await generate(HOUR_MS - 1);
  expect(requests).toHaveLength(1);
  // A preview is already stale at the very moment of expiresAt; one millisecond earlier it was
  // still served.
  await generate(HOUR_MS);
  expect(requests).toHaveLength(2);
  // The second request has just renewed the hour, so only the refresh can cause a third.
  await generate(HOUR_MS, true);
  expect(requests).toHaveLength(3);
});

it("keeps what it knows of a page, and that the page is gone, but no other failure", async () => {
  const { service, site, url } = await startService();
  // Returns first what the forced fetch reports, then what a plain call finds afterwards, which
  // shows what was kept.
  const fetchAgain = async (status: number) => {
    site.status = status;
    const told = await service.generate(url, { refresh: true });
    const kept = await service.generate(url);
    return [told, kept].map((preview) => `${preview.title}: ${preview.status}`);
  };
  expect(await fetchAgain(200)).toEqual(["A page: ready", "A page: ready"]);
  // The caller hears of the error, together with the known title, but the kept preview stays
  // ready.
  expect(await fetchAgain(500)).toEqual(["A page: error", "A page: ready"]);
  expect(await fetchAgain(404)).toEqual(["A page: not_found", "A page: not_found"]);
  // The 500 doesn't overwrite the 404 either: the page stays not_found until a fetch succeeds.
  expect(await fetchAgain(500)).toEqual(["A page: error", "A page: not_found"]);
  expect(await fetchAgain(200)).toEqual(["A page: ready", "A page: ready"]);
});
