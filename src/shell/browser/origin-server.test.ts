/*
 * Sends real HTTP requests to an `OriginServer` and checks who gets which file, and with which
 * headers. Each test has a fresh temporary folder: "pages" holds the application's files, "vault"
 * the user's, which can be had only after a test has registered a handler, mostly through
 * `serveVault`. `get` sends the server's cookie unless a test hands it other headers.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { PAGE_ORIGIN, toPageAddress } from "../../../shared/page-address.ts";
import type { SchemeAnswer } from "../api/scheme.ts";
import { OriginServer } from "./origin-server.ts";
import { Schemes } from "./schemes.ts";

/**
 * Set anew before each test; the helpers below read them, so they work only while a test runs.
 */
let folder: string;
let schemes: Schemes;
let server: OriginServer;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kestrune-origin-"));
  mkdirSync(join(folder, "pages/main/assets"), { recursive: true });
  mkdirSync(join(folder, "vault/letters"), { recursive: true });
  writeFileSync(join(folder, "pages/main/index.html"), "<p>Ours</p>");
  writeFileSync(join(folder, "pages/main/assets/app-1a2b.js"), "start()");
  writeFileSync(join(folder, "vault/secret.png"), "secret");
  // `#` and `%` mean something in an address, so this name shows whether the escaping survives the
  // redirect.
  writeFileSync(join(folder, "vault/letters/C# & 100%.html"), "<p>Theirs</p>");
  // Each byte is the digit of its own position, so the text of a part tells its range.
  writeFileSync(join(folder, "vault/letters/photo.png"), "0123456789");
  schemes = new Schemes();
  server = new OriginServer({ schemes, pageFolder: join(folder, "pages") });
  await server.listen();
});

afterEach(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

interface Answer {
  status: number;
  headers: Record<string, string | string[] | undefined>;
  text: string;
}

/** Not `fetch`, which resolves dots in paths and keeps some headers to itself. */
function get(path: string, headers: Record<string, string> = admitted()): Promise<Answer> {
  // Resolves with every status, refusals too, and rejects only when the request itself fails.
  return new Promise((resolve, reject) => {
    request({ port: server.port, path, headers }, (response) => {
      let text = "";
      response.setEncoding("utf8").on("data", (chunk) => {
        text += chunk;
      });
      response.on("end", () => resolve({ status: response.statusCode!, headers: response.headers, text }));
    })
      .on("error", reject)
      .end();
  });
}

function admitted(more: Record<string, string> = {}) {
  // The foreign cookie in front makes the server pick its own out of several. `more` comes last
  // and could replace the cookie.
  return { cookie: `other=1; ${server.cookie.name}=${server.cookie.value}`, ...more };
}

function pathOf(file: string): string {
  // Only what the URL parser would misread is escaped here: a bare `#` would cut off the rest as a
  // fragment. "C# & 100%.html" becomes "C%23 & 100%25.html", and `new URL` takes care of the
  // spaces.
  const escaped = join(folder, file).replace(/[%#?]/g, encodeURIComponent);
  return new URL(toPageAddress(`kestrune://local/${escaped}`)).pathname;
}

function serveVault() {
  schemes.handle("kestrune", ({ url }) => {
    const path = decodeURIComponent(url.slice("kestrune://local/".length).replace(/\?.*/, ""));
    // The slash after "vault" keeps "vault2" out. The answer only names the file, and reading it
    // is left to the server.
    return path.startsWith(join(folder, "vault/")) ? { status: 200, body: { path } } : { status: 404 };
  });
}

describe("OriginServer", () => {
  it("answers no one without the cookie", async () => {
    for (const cookie of ["", "kestrune=", "kestrune=guess"]) {
      expect(await get(pathOf("pages/main/index.html"), { cookie })).toMatchObject({ status: 403, text: "" });
    }
  });

  it("serves the application's pages before any scheme is handled", async () => {
    const page = await get(pathOf("pages/main/index.html"));
    expect(page).toMatchObject({ status: 200, text: "<p>Ours</p>" });
    expect(page.headers).toMatchObject({ "content-type": "text/html", "cache-control": "no-cache" });
    expect(page.headers["x-dns-prefetch-control"]).toBe("off");
    const etag = String(page.headers.etag);
    // "no-cache" lets the browser keep the page but makes it ask each time; with the same etag it
    // is spared the download.
    expect((await get(pathOf("pages/main/index.html"), admitted({ "if-none-match": etag }))).status).toBe(
      304,
    );
    const script = await get(pathOf("pages/main/assets/app-1a2b.js"));
    // The browser uses such a file without asking again, so a changed one needs a new name.
    expect(script.headers["cache-control"]).toContain("immutable");
    expect((await get(pathOf("vault/secret.png"))).status).toBe(404);
  });

  it("takes no other file for one of the application's pages", async () => {
    // The handler resolves neither dots nor links, so the three paths below miss its prefix, and a
    // 200 could only come from the page folder.
    serveVault();
    // By its name the link lies among the pages, by its target outside of them.
    symlinkSync(join(folder, "vault"), join(folder, "pages/linked"));
    for (const path of [
      pathOf("pages/linked/secret.png"),
      `${pathOf("pages")}/..%2Fvault%2Fsecret.png`,
      `${pathOf("pages")}/../vault2/secret.png`,
    ]) {
      expect((await get(path)).status, path).toBe(404);
    }
    expect(server.isOwnPage(`${PAGE_ORIGIN}${pathOf("pages/main/index.html")}#/route`)).toBe(true);
    expect(server.isOwnPage(`${PAGE_ORIGIN}${pathOf("pages")}/..%2Fvault%2Fa.html`)).toBe(false);
    expect(server.isOwnPage(`https://example.org${pathOf("pages/main/index.html")}`)).toBe(false);
    // Behind a pass a document is shown without our origin, so even the path of a real page does
    // not count.
    expect(server.isOwnPage(`${PAGE_ORIGIN}/~pass${pathOf("pages/main/index.html")}`)).toBe(false);
  });

  it("serves parts of files", async () => {
    serveVault();
    const path = pathOf("vault/letters/photo.png");
    const part = await get(path, admitted({ range: "bytes=2-4" }));
    expect(part).toMatchObject({ status: 206, text: "234" });
    expect(part.headers).toMatchObject({ "content-range": "bytes 2-4/10", "cache-control": "no-store" });
    // The last of the ten bytes is number 9, so a range from 10 on begins behind the end.
    expect((await get(path, admitted({ range: "bytes=10-" }))).status).toBe(416);
    // The browser holds a part of another version. A further part would not fit to it, so the
    // whole file comes.
    const changed = await get(path, admitted({ range: "bytes=2-4", "if-range": '"older"' }));
    expect(changed).toMatchObject({ status: 200, text: "0123456789" });
  });

  it("shows imported documents without our origin, yet with what lies beside them", async () => {
    serveVault();
    const document = pathOf("vault/letters/C# & 100%.html");
    // Browsers send this header when they load a document into a frame.
    const moved = await get(`${document}?page=2`, admitted({ "sec-fetch-dest": "iframe" }));
    expect(moved.status).toBe(302);

    const withPass = String(moved.headers.location);
    expect(withPass).toMatch(/\?page=2$/);
    // No cookie goes along: the pass in the address has to be enough.
    const shown = await get(withPass, {});
    expect(shown).toMatchObject({ status: 200, text: "<p>Theirs</p>" });
    expect(shown.headers["content-security-policy"]).toBe("sandbox allow-scripts");

    // Puts the reference behind the last slash, in place of name and query, and leaves its dots as
    // they are.
    const beside = (reference: string) => withPass.replace(/[^/]*$/, reference);
    expect((await get(beside("photo.png"), {})).text).toBe("0123456789");
    // Three spellings of one folder up. `opens` refuses the escaped slash itself, but compares
    // folders as they are written: in "letters/../secret.png" it would still find "letters/", so
    // dots must be resolved before it is asked.
    for (const elsewhere of ["../secret.png", "..%2Fsecret.png", "%2e%2e/secret.png"]) {
      expect((await get(beside(elsewhere), {})).status, elsewhere).toBe(403);
    }
  });

  it.each<[string, SchemeAnswer, Partial<Answer>]>([
    [
      "text",
      { status: 200, headers: { "Content-Type": "text/plain" }, body: "a" },
      { status: 200, text: "a" },
    ],
    ["bytes", { status: 201, body: new TextEncoder().encode("b") }, { status: 201, text: "b" }],
    ["a stream", { status: 200, body: new Blob(["c"]).stream() }, { status: 200, text: "c" }],
    ["nothing", { status: 204 }, { status: 204, text: "" }],
  ])("passes on %s", async (_, answer, expected) => {
    const urls: string[] = [];
    schemes.handle("kestrune", ({ url }) => {
      urls.push(url);
      return answer;
    });
    expect(await get("/kestrune/vault/7/block/42?a=b")).toMatchObject(expected);
    // The first part of the path names the scheme, the next becomes the host, and the query is
    // kept.
    expect(urls).toEqual(["kestrune://vault/7/block/42?a=b"]);
  });

  it("answers as for a missing file when the handler fails, and reports why", async () => {
    // Catches the warning, which would otherwise land in the test output.
    const warn = vi.spyOn(console, "warn").mockReturnValue();
    const error = new Error("Unknown type");
    schemes.handle("kestrune", () => Promise.reject(error));
    expect((await get("/kestrune/nowhere/1")).status).toBe(404);
    expect(warn).toHaveBeenCalledWith(expect.any(String), { address: "kestrune://nowhere/1", error });
    warn.mockRestore();
  });
});
