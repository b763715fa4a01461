/*
 * Converts a batch of mails in one call, with one result per mail in the same order.
 */
import {
  type ConvertedHtml,
  convertHtml,
} from "../main/features/import-v2/plugins/mail/mbox/blocks/convert-html.ts";

export default (mails: readonly string[]): ConvertedHtml[] => mails.map(convertHtml);
