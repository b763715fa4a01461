import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { placeOfBlock } from "../place-of-block.ts";
import type { TextForm } from "./document-text.ts";
import type { OpenDocument } from "./open-document.ts";

export function copyPart(document: OpenDocument, id: number, form: TextForm): void {
  tell(document.copy(id, form), form === "markdown" ? "Copied as Markdown" : "Copied the text");
}

export function copyLink(datastoreId: number, rootId: number, id: number): void {
  const { href } = new URL(placeOfBlock({ _id: id, rootId, datastoreId }), window.location.href);
  tell(navigator.clipboard.writeText(href), "Copied the link");
}

function tell(copying: Promise<void>, done: string): void {
  copying.then(
    () => notify("success", done),
    (error: unknown) => notify("error", `It could not be copied. ${explainBriefly(error)}`),
  );
}
