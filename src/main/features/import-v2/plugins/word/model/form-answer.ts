import { childOf, elementsOf, settingOf, type XmlElement } from "../xml/xml-element.ts";
import { isOnOff } from "./run-formatting.ts";

/** What somebody ticked or chose in a form field of the older kind, which keeps that beside the text. */
export function answerIn(field: XmlElement): string {
  const form = childOf(field, "ffData");
  const box = childOf(form, "checkBox");
  if (box) return isOnOff(childOf(box, "checked") ?? childOf(box, "default")) ? "☒" : "☐";
  const list = childOf(form, "ddList");
  if (!list) return "";
  const entries = [...elementsOf(list)].filter(({ name }) => name === "listEntry");
  return entries[Number(settingOf(list, "result") || settingOf(list, "default"))]?.attributes.val ?? "";
}
