import { dismissToast, notify, putToast } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { placeOfBlock } from "../place-of-block.ts";
import type { TextForm } from "./document-text.ts";
import type { OpenDocument } from "./open-document.ts";

/** Longer than any document takes to copy: the notice leaves when that is done. */
const COPYING_MS = 60 * 60_000;

/** Large documents take a while, which can be stopped. */
export function copyPart(document: OpenDocument, id: number, form: TextForm): void {
  const stop = new AbortController();
  const notice = `copying ${id} ${form}`;
  const onProgress = (share: number) =>
    putToast({
      ...{ id: notice, kind: "info", message: "Copying the text", duration: COPYING_MS },
      progress: Math.round(share * 100),
      action: { label: "Stop", run: () => stop.abort() },
    });
  const copying = document
    .copy(id, form, { signal: stop.signal, onProgress })
    .finally(() => dismissToast(notice));
  const done = form === "markdown" ? "Copied as Markdown" : "Copied the text";
  tell(copying, done, stop.signal);
}

export function copyLink(datastoreId: number, rootId: number, id: number): void {
  const { href } = new URL(placeOfBlock({ _id: id, rootId, datastoreId }), window.location.href);
  tell(navigator.clipboard.writeText(href), "Copied the link");
}

function tell(copying: Promise<void>, done: string, stop?: AbortSignal): void {
  copying.then(
    () => notify("success", done),
    (error: unknown) => {
      if (!stop?.aborted) notify("error", `It could not be copied. ${explainBriefly(error)}`);
    },
  );
}
