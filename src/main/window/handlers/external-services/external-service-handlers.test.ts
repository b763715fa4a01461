/*
 * Checks the preview channels through a `HandlersDesktop` with a mocked subsystem, and
 * `fetchReleaseNotes` directly with a fake fetch, so no real server is asked. Failures are
 * expected as returned values, not as rejections.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { ExternalServiceIpcChannel as Channel } from "../../../../../shared/channels/external-services.ts";
import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { HandlersDesktop } from "../testing/handlers-desktop.ts";
import { ExternalServiceHandlers } from "./external-service-handlers.ts";
import { fetchReleaseNotes } from "./fetch-release-notes.ts";

/**
 * Hides the global `URL` class in this module; a test that needs the class has to write
 * `globalThis.URL`.
 */
const URL = "https://example.org/a";
const PREVIEW: LinkPreview = {
  id: "a",
  sourceUrl: URL,
  finalUrl: URL,
  status: "ready",
  fetchedAt: "2026-01-01T00:00:00Z",
  provenance: { extractionMethod: "html", parserVersion: "1" },
};

describe("previews of links", () => {
  let desktop: HandlersDesktop;
  // Made once for the group, not in `beforeEach`, so recorded calls can carry over between tests.
  // The second test clears them before it asserts that nothing was called.
  const handleGenerate = vi.fn<(request: object) => Promise<{ preview: LinkPreview }>>();

  beforeEach(() => {
    desktop = new HandlersDesktop();
    desktop.start(ExternalServiceHandlers);
  });
  afterEach(() => desktop.shutdown());

  it("take the form that the window knows", async () => {
    // Asked before the binding on purpose: the same running handlers have to answer once the
    // subsystem is bound, without a new start.
    expect(await desktop.requests.invoke(Channel.FETCH_LINK_PREVIEW, URL)).toEqual({
      error: "Link preview subsystem is not initialized",
    });
    desktop.bind(ServiceTokens.LinkPreviewSubsystem, { handleGenerate });
    handleGenerate.mockResolvedValueOnce({
      preview: {
        ...PREVIEW,
        title: "A",
        image: { sourceUrl: URL, source: "html", localUri: "a.png", mimeType: "image/png" },
      },
    });
    // The preview has no description, which becomes "", and the image is given by its `localUri`,
    // not its `sourceUrl`. The live channel must also ask for a refresh, as the next assertion
    // checks.
    expect(await desktop.requests.invoke(Channel.FETCH_LIVE_PREVIEW, URL)).toMatchObject({
      url: URL,
      title: "A",
      description: "",
      images: ["a.png"],
      videos: [],
      contentType: "image/png",
      favicons: [],
    });
    expect(handleGenerate).toHaveBeenLastCalledWith(
      expect.objectContaining({ sourceUrl: URL, refresh: true }),
    );
  });

  it("that fail answer why", async () => {
    desktop.bind(ServiceTokens.LinkPreviewSubsystem, { handleGenerate });
    const ask = (url: unknown = URL) => desktop.requests.invoke(Channel.FETCH_LINK_PREVIEW, url);
    handleGenerate.mockClear();
    // One case each for text that does not parse, empty text, a scheme other than http and https,
    // and a value that is no string.
    for (const url of ["plain words", "", "file:///etc/passwd", 5]) {
      expect(await ask(url)).toEqual({ error: "Invalid URL" });
    }
    expect(handleGenerate).not.toHaveBeenCalled();
    handleGenerate.mockResolvedValueOnce({
      preview: { ...PREVIEW, status: "blocked", errorCode: "LOCALHOST" },
    });
    // An `errorCode` takes precedence over the status; the timeout below has none, so its status
    // becomes the answer.
    expect(await ask()).toEqual({ error: "LOCALHOST" });
    handleGenerate.mockResolvedValueOnce({ preview: { ...PREVIEW, status: "timeout" } });
    expect(await ask()).toEqual({ error: "timeout" });
    handleGenerate.mockRejectedValueOnce(new Error("No active vault"));
    expect(await ask()).toEqual({ error: "No active vault" });
  });
});

// Each row holds a name, what the fetch yields and the expected result. Each needs its own
// `Response`, because a body can be read only once. An error in that place makes the fetch reject.
it.each([
  [
    "a release that tells little",
    Response.json([{ id: 1, tag_name: "v1", html_url: URL, draft: false }]),
    [{ id: 1, tag_name: "v1", html_url: URL, name: null, body: "", published_at: null, prerelease: false }],
  ],
  ["an empty feed", Response.json([]), []],
  [
    "a missing feed",
    new Response("", { status: 404 }),
    { status: false, message: "Release notes were not found.", httpStatus: 404 },
  ],
  ["a web page", new Response("<html>"), { status: false, message: "Could not parse release notes." }],
  [
    "another record",
    Response.json({ message: "hello" }),
    { status: false, message: "Release notes are in an unexpected format." },
  ],
  ["no answer", new TypeError("fetch failed"), { status: false, message: "Network error: fetch failed" }],
])("reads release notes from %s", async (_case, response, expected) => {
  const fetch = async () => (response instanceof Response ? response : Promise.reject(response));
  // `toEqual` refuses additional keys with a value, so the first row also proves that `draft` is
  // dropped.
  expect(await fetchReleaseNotes(URL, fetch)).toEqual(expected);
});
