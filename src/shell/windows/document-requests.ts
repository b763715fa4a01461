import type { CDPSession, Protocol } from "puppeteer-core";
import type { BrowserPage } from "./browser-page.ts";
import { errorNameOf, LoadError } from "./load-error.ts";

// Without "allow-popups": a page can only ask for a new window.
const WITHOUT_POPUPS = "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads";

/** Stops every document on its way and asks the page that shows it. */
export async function watchDocumentRequests(
  session: CDPSession,
  pages: () => Iterable<BrowserPage>,
): Promise<void> {
  session.on("Fetch.requestPaused", (request) => {
    // Fails only when the page is gone.
    decide(session, request, [...pages()]).catch(() => {});
  });
  const documents = { urlPattern: "*", resourceType: "Document" } as const;
  await session.send("Fetch.enable", {
    patterns: [
      { ...documents, requestStage: "Request" },
      { ...documents, requestStage: "Response" },
    ],
  });
}

async function decide(
  session: CDPSession,
  paused: Protocol.Fetch.RequestPausedEvent,
  pages: readonly BrowserPage[],
): Promise<void> {
  const { requestId, frameId, request, responseErrorReason, responseStatusCode, responseHeaders } = paused;
  const page = pages.find((each) => each.frameId === frameId);
  if (responseStatusCode === undefined && responseErrorReason === undefined) {
    if (!page || page.navigation.admits(paused)) await session.send("Fetch.continueRequest", { requestId });
    else await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    return;
  }
  if (page) {
    page.navigation.hearOutcome(paused);
  } else if (responseErrorReason) {
    const owner = pages.find((each) => each.navigation.hasChildFrame(frameId));
    owner?.reportFrameFailure(new LoadError(errorNameOf(responseErrorReason), request.url, false));
  }
  const added = page && responseHeaders ? addedHeaders(page, request.url, responseHeaders) : [];
  if (added.length === 0) await session.send("Fetch.continueRequest", { requestId });
  else {
    await session.send("Fetch.continueResponse", {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: [...responseHeaders!, ...added],
    });
  }
}

function addedHeaders(
  page: BrowserPage,
  address: string,
  headers: readonly Protocol.Fetch.HeaderEntry[],
): Protocol.Fetch.HeaderEntry[] {
  const bridge = page.bridgeHeader(address);
  const policy = mayOpenWindows(headers) && { name: "Content-Security-Policy", value: WITHOUT_POPUPS };
  return [bridge, policy].filter((header) => typeof header === "object");
}

function mayOpenWindows(headers: readonly Protocol.Fetch.HeaderEntry[]): boolean {
  const valuesOf = (name: string) =>
    headers.filter((header) => header.name.toLowerCase() === name).map(({ value }) => value);
  const isPage = valuesOf("content-type").some((type) => /html|xml/i.test(type));
  return isPage && !valuesOf("content-security-policy").some((policy) => policy.includes("sandbox"));
}
