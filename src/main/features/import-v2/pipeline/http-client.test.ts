/*
 * Tests `HttpClient` with real requests to small servers on the local machine, then the reading of
 * response headers, the hiding of secrets and the credential provider without any network. The
 * servers either echo what reached them or fail in a chosen way, so that the tests see both sides
 * of an exchange.
 */
import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { inspect } from "node:util";
import { describe, expect, it, onTestFinished } from "vitest";
import { HttpClient } from "./http-client.ts";
import { HttpResponseHeaders } from "./http-response-headers.ts";
import { StaticCredentialProvider } from "./static-credential-provider.ts";

/**
 * Port 0 lets the system choose a free port, so servers of several tests don't collide. The
 * returned address has no slash at its end.
 */
async function serve(listener: RequestListener): Promise<string> {
  const server = createServer(listener).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => {
    // A request that never got its full answer would otherwise hold its connection open and keep
    // the server from closing.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

describe("a request", () => {
  it("joins address, parameters, headers and a JSON body", async () => {
    const baseUrl = await serve(async (request, response) => {
      const body = (await request.toArray()).join("");
      const { url, headers } = request;
      response.end(
        JSON.stringify({ url, type: headers["content-type"], token: headers.authorization, body }),
      );
    });
    const client = new HttpClient({ baseUrl: `${baseUrl}/`, headers: { Authorization: "old" } });
    // Both the base address and the path bring a slash, and only one may remain. The path has a
    // query already, so the parameters follow with "&"; the undefined one is left out. The header
    // of the request replaces that of the client.
    const { body } = await client.request({
      method: "POST",
      url: "/books?page=1",
      params: { q: "a b", none: undefined },
      headers: { Authorization: "new" },
      body: { id: 1 },
    });
    expect(body).toEqual({
      url: "/books?page=1&q=a+b",
      type: "application/json",
      token: "new",
      body: '{"id":1}',
    });
  });

  it("takes an answer that is no JSON, or nothing at all, as it is", async () => {
    const url = await serve((request, response) => {
      if (request.url === "/text") response.end("not json");
      else response.writeHead(204).end();
    });
    const client = new HttpClient({ baseUrl: url });
    expect((await client.request({ method: "GET", url: "text" })).body).toBe("not json");
    // A 204 answer has an empty body, which is given as undefined and not as an empty text.
    expect((await client.request({ method: "GET", url: "nothing" })).body).toBeUndefined();
  });

  it("tells apart why it failed", async () => {
    // "/slow" sends its headers and one brace, so `fetch` succeeds and the failure comes while the
    // body is read. This shows that the time limit covers the body too.
    const url = await serve((request, response) => {
      if (request.url === "/busy") response.writeHead(429, { "Retry-After": "2" }).end("<p>Later</p>");
      // The body never ends.
      if (request.url === "/slow") response.write("{");
    });
    const client = new HttpClient();
    const get = (path: string, options = {}) =>
      client.request({ method: "GET", url: `${url}${path}`, ...options });
    await expect(get("/busy")).rejects.toMatchObject({
      message: "HTTP 429: Too Many Requests",
      body: "<p>Later</p>",
      retryAfterMs: 2000,
    });
    await expect(get("/slow", { timeout: 100 })).rejects.toThrow("Request timed out after 100ms");
    // The caller's signal counts as a cancellation even though a timer triggers it; the client's
    // own limit is still far off.
    await expect(get("/slow", { signal: AbortSignal.timeout(50) })).rejects.toThrow("Request was cancelled");
    // No response arrives here, so the error is one of the transport and carries no HTTP status.
    await expect(client.request({ method: "GET", url: "http://127.0.0.1:1" })).rejects.toMatchObject({
      code: "NETWORK_ERROR",
    });
  });
});

// Seconds become milliseconds, a date in the past gives 0 and no negative wait, and a missing or
// unreadable value gives null.
it.each([
  [{ "Retry-After": "120" }, 120_000],
  [{ "Retry-After": "Wed, 21 Oct 2015 07:28:00 GMT" }, 0],
  [{ "Retry-After": "soon" }, null],
  [{}, null],
])("reads from %j when to try again", (headers: Record<string, string>, expected) => {
  expect(new HttpResponseHeaders(new Headers(headers)).getRetryAfterMs()).toBe(expected);
});

it("reads the limits from one family of headers", () => {
  const headers = new Headers({ "X-RateLimit-Remaining": "3", "RateLimit-Limit": "9" });
  // The limit of 9 belongs to the other family and isn't mixed in.
  expect(new HttpResponseHeaders(headers).getRateLimitInfo()).toEqual({ remaining: 3 });
  expect(new HttpResponseHeaders(new Headers()).getRateLimitInfo()).toBeNull();
});

it("keeps secrets out of the log", async () => {
  const client = new HttpClient();
  // Names are recognized in any case, and keep their spelling in the result.
  expect(client.sanitizeHeaders({ Authorization: "x", COOKIE: "y", "X-Request-Id": "1" })).toEqual({
    Authorization: "[REDACTED]",
    COOKIE: "[REDACTED]",
    "X-Request-Id": "1",
  });
  expect(client.sanitizeUrl("https://a.test/?token=x&page=1")).toBe(
    "https://a.test/?token=%5BREDACTED%5D&page=1",
  );

  const credentials = new StaticCredentialProvider({ "api-key": "s3cret" });
  expect(await credentials.getCredential("api-key")).toBe("s3cret");
  // Every object inherits `toString`, so a plain property lookup would find something that was
  // never stored.
  expect(await credentials.getCredential("toString")).toBeNull();
  // These are three ways in which an object ends up in a log: as JSON, as text, and nested in
  // something that is inspected.
  expect([JSON.stringify(credentials), String(credentials), inspect({ credentials })].join()).not.toContain(
    "s3cret",
  );
});
