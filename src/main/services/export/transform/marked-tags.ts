import { randomUUID } from "node:crypto";
import { getEnvironmentData, setEnvironmentData } from "node:worker_threads";

// No text can hold it, so a tag that somebody writes about is never taken for one of ours. One thread reads what others
// have marked: they get it from the one that starts them.
const KEY = "kestrune-marked-tags";
setEnvironmentData(KEY, getEnvironmentData(KEY) ?? randomUUID());
const ID = String(getEnvironmentData(KEY));
const LINK = /^<\/?a\b/;
const TAG = new RegExp(`\uFDD0${ID}(.*?)${ID}\uFDD0`, "s");

/** Tells a page that this is no text. Whatever is in the tag has to be escaped. */
export function markTag(tag: string): string {
  return `\uFDD0${ID}${tag}${ID}\uFDD0`;
}

export function withoutTags(text: string): string {
  return text.split(TAG).filter(isText).join("");
}

/** With all tags but those of links, which can't lie in each other. */
export function withoutLinks(text: string): string {
  return text
    .split(TAG)
    .map((part, index) => (isText(part, index) ? part : LINK.test(part) ? "" : markTag(part)))
    .join("");
}

/** Escapes a text, but not its marked tags. */
export function escapeAroundTags(text: string, escapeText: (text: string) => string): string {
  return text
    .split(TAG)
    .map((part, index) => (isText(part, index) ? escapeText(part) : part))
    .join("");
}

const isText = (_part: string, index: number): boolean => index % 2 === 0;
