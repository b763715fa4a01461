import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { activeVaultId } from "../../queries/vaults.ts";
import type { AnyEntry } from "../chosen-entries.ts";
import { placeOfBlock } from "../place-of-block.ts";
import { copyPart } from "./copy-part.ts";
import type { TextForm } from "./document-text.ts";
import type { OpenDocument } from "./open-document.ts";

/** Copies what a reader of the entry sees, whether it is open or not. */
export async function copyText(entry: AnyEntry, form: TextForm): Promise<void> {
  try {
    copyPart(entry.openIn ?? (await openUnseen(entry)), entry._id, form);
  } catch (error) {
    notify("error", `It could not be copied. ${explainBriefly(error)}`);
  }
}

export async function copyLink({ _id, rootId = null, datastoreId }: AnyEntry): Promise<void> {
  const { href } = new URL(placeOfBlock({ _id, rootId, datastoreId }), window.location.href);
  try {
    await navigator.clipboard.writeText(href);
    notify("success", "Copied the link");
  } catch (error) {
    notify("error", `It could not be copied. ${explainBriefly(error)}`);
  }
}

async function openUnseen({ _id, rootId }: AnyEntry): Promise<OpenDocument> {
  const { OpenDocument } = await import("./open-document.ts");
  const document = new OpenDocument(activeVaultId(), rootId ?? _id);
  await document.open({});
  await document.branches.learn();
  return document;
}
