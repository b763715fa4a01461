import { dismissToast, notify, putToast } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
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
      id: notice,
      kind: "info",
      message: "Copying the text",
      duration: COPYING_MS,
      progress: Math.round(share * 100),
      action: { label: "Stop", run: () => stop.abort() },
    });
  const copying = document
    .copy(id, form, { signal: stop.signal, onProgress })
    .finally(() => dismissToast(notice));
  const done = form === "markdown" ? "Copied as Markdown" : "Copied the text";
  copying.then(
    () => notify("success", done),
    (error: unknown) => {
      if (!stop.signal.aborted) notify("error", `It could not be copied. ${explainBriefly(error)}`);
    },
  );
}
