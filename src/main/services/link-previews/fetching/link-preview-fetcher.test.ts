/*
 * Runs the fetcher against a small local web site whose paths each play one kind of server:
 * redirecting, packing, dripping, cutting off or staying silent. The tests ask for a path and
 * check either the page that comes back or the code and message of the error. The limits in the
 * policy are kept low, so that the pages can exceed them quickly. The last test needs no site and
 * checks the request headers alone.
 */
import type { ServerResponse } from "node:http";
import { brotliCompressSync, gzipSync } from "node:zlib";
import { expect, it } from "vitest";
import { DEFAULT_LINK_PREVIEW_POLICY, mergePolicies } from "../policy/link-preview-fetch-policy.ts";
import { startWebSite } from "../testing/web-site.ts";
import { buildPreviewRequestHeaders } from "./build-preview-request-headers.ts";

/**
 * The messages expected below repeat these numbers, as in "Content exceeds 1000 bytes", so they
 * have to change together.
 */
const POLICY = mergePolicies(DEFAULT_LINK_PREVIEW_POLICY, {
  maxRedirects: 2,
  maxHtmlBytes: 1000,
  timeoutMs: 1_000,
});
const HTML = { "content-type": "text/html; charset=utf-8" };

const redirect = (response: ServerResponse, location?: string) =>
  response.writeHead(302, location === undefined ? {} : { location }).end();

/**
 * Sends a byte every 20 ms, so the connection is never idle for long. In one second that makes
 * about 50 bytes, far below the 1000 allowed, which leaves only the limit on the whole time to end
 * it.
 */
function dripForever(response: ServerResponse): void {
  response.writeHead(200, HTML);
  const timer = setInterval(() => response.write("x"), 20);
  // Without this the timer would go on after the fetcher has hung up.
  response.on("close", () => clearInterval(timer));
}

/**
 * The keys are matched against the path as it arrives: escaped, with its query but without the
 * fragment. That is why "#b" is missing from the second key.
 */
const PAGES: Readonly<Record<string, (response: ServerResponse) => unknown>> = {
  "/moved": (response) => redirect(response, "further/page?a=1#b"),
  "/further/page?a=1": (response) => redirect(response, "/page"),
  "/page": (response) => response.writeHead(200, HTML).end("Grüße"),
  "/stra%C3%9Fe": (response) => response.end("a street"),
  "/to-street": (response) => redirect(response, Buffer.from("/straße").toString("latin1")),
  "/packed": (response) =>
    response.writeHead(200, { ...HTML, "content-encoding": "br" }).end(brotliCompressSync("Grüße")),
  "/bomb": (response) =>
    response.writeHead(200, { ...HTML, "content-encoding": "gzip" }).end(gzipSync("x".repeat(100_000))),
  "/latin": (response) => response.end(Buffer.from("<p>Gr\u00fc\u00dfe", "latin1")),
  "/circle": (response) => redirect(response, "/circle"),
  "/nowhere": (response) => redirect(response),
  "/to-localhost": (response) => redirect(response, "http://localhost/admin"),
  "/to-metadata": (response) => redirect(response, "http://169.254.169.254/latest"),
  "/to-inside": (response) => redirect(response, "http://inside.example/"),
  "/to-file": (response) => redirect(response, "file:///etc/passwd"),
  "/gone": (response) => response.writeHead(410).end(),
  "/broken": (response) => response.writeHead(500).end(),
  "/picture": (response) => response.writeHead(200, { "content-type": "Image/PNG" }).end("png"),
  "/full": (response) => response.writeHead(200, HTML).end("x".repeat(1000)),
  "/declared": (response) => response.writeHead(200, { ...HTML, "content-length": "1001" }).write("x"),
  "/endless": (response) => response.writeHead(200, HTML).end("x".repeat(100_000)),
  "/slow": dripForever,
  "/silent": () => {},
  "/cut": (response) => {
    // The connection is cut only once the first byte has been handed over, so the fetcher fails
    // while it reads the body and not while it waits for an answer.
    response.writeHead(200, { ...HTML, "content-length": "900" }).write("x", () => response.destroy());
  },
};

/**
 * A path that isn't in the table gets no answer at all, and the request runs into its time limit.
 */
const start = () => startWebSite(({ url = "" }, response) => void PAGES[url]?.(response));

it("follows redirects and reads what is there", async () => {
  const { fetcher, url, lookups } = await start();
  const page = await fetcher.fetchHtml(`${url}/moved`, POLICY);
  expect(page).toMatchObject({
    finalUrl: `${url}/page`,
    status: 200,
    contentType: "text/html",
    html: "Grüße",
  });
  // Two redirects make three requests, and the host is looked up anew for each. This is also the
  // most that maxRedirects: 2 allows.
  expect(lookups).toHaveLength(3);
  expect((await fetcher.fetchHtml(`${url}/to-street`, POLICY)).html).toBe("a street");
  expect((await fetcher.fetchHtml(`${url}/packed`, POLICY)).html).toBe("Grüße");
  expect((await fetcher.fetchHtml(`${url}/latin`, POLICY)).html).toBe("<p>Grüße");
  // Exactly 1000 bytes still pass; /declared is refused for announcing 1001.
  expect((await fetcher.fetchHtml(`${url}/full`, POLICY)).contentLength).toBe(1000);
  // The server writes "Image/PNG"; the type is compared and returned in lower case.
  const picture = await fetcher.fetchImage(`${url}/picture`, POLICY);
  expect(picture).toMatchObject({ contentType: "image/png", contentLength: 3 });
});

// /declared sends one byte and never ends, so it gets this code only if the announced length is
// checked before the body is read. /bomb is small on the wire and exceeds the limit only when
// unpacked.
it.each([
  ["/circle", "TOO_MANY_REDIRECTS", "Too many redirects while fetching link preview"],
  ["/nowhere", "FETCH_FAILED", "Redirect response did not include Location"],
  ["/to-localhost", "LOCALHOST", "Localhost is not allowed: localhost"],
  ["/to-metadata", "PRIVATE_NETWORK", "Private or reserved address is not allowed: 169.254.169.254"],
  ["/to-inside", "PRIVATE_NETWORK", "Resolved to private or reserved address: 10.0.0.7"],
  ["/to-file", "UNSUPPORTED_PROTOCOL", "Unsupported URL protocol: file:"],
  ["/gone", "HTTP_NOT_FOUND", "URL returned HTTP 410"],
  ["/broken", "HTTP_ERROR", "URL returned HTTP 500"],
  ["/picture", "UNSUPPORTED_CONTENT_TYPE", "Unsupported content type: image/png"],
  ["/declared", "CONTENT_TOO_LARGE", "Content exceeds 1000 bytes"],
  ["/bomb", "CONTENT_TOO_LARGE", "Content exceeds 1000 bytes"],
  ["/endless", "CONTENT_TOO_LARGE", "Content exceeds 1000 bytes"],
  ["/slow", "TIMEOUT", "Request timed out after 1000ms"],
  ["/silent", "TIMEOUT", "Request timed out after 1000ms"],
  ["/cut", "FETCH_FAILED", "Failed to fetch link preview source"],
])("gives up on %s with %s", async (path, code, message) => {
  const { fetcher, url } = await start();
  await expect(fetcher.fetchHtml(`${url}${path}`, POLICY)).rejects.toMatchObject({ code, message });
});

it("keeps back what proves who the user is, and what the connection decides", () => {
  const requestHeaders = {
    Cookie: "a=b",
    Authorization: "secret",
    "Proxy-Authorization": "secret",
    Host: "elsewhere",
    "accept-language": "de",
  };
  // POLICY leaves both switches for credentials off. The comparison is with the whole object, so
  // it also shows that Host was dropped.
  const headers = buildPreviewRequestHeaders({ ...POLICY, requestHeaders }, "text/html");
  expect(headers).toEqual({ Accept: "text/html", "accept-language": "de", "User-Agent": POLICY.userAgent });
  const open = { ...POLICY, requestHeaders, sendCookies: true, sendAuthHeaders: true };
  expect(Object.keys(buildPreviewRequestHeaders(open, ""))).toEqual(
    expect.arrayContaining(["Cookie", "Authorization", "Proxy-Authorization"]),
  );
});
