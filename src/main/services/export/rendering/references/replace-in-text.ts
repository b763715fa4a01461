import { escapeMarkdownText } from "../../transform/escape-markdown.ts";
import { escapeXmlText } from "../../transform/escape-xml.ts";
import type { ExportTempDatabase } from "../../working-database/export-temp-database.ts";

interface LostReference {
  readonly written: string;
  readonly target: string | null;
  readonly replacement: string;
}

const REPLACE = `
  UPDATE transformations SET transformed_content = replace_references(transformed_content, lost.list)
  FROM (
    SELECT source_block_id, json_group_array(json_object(
      'written', reference_content, 'target', target_block_uid, 'replacement', transformed_content
    )) AS list
    FROM block_references WHERE status = 'UNRESOLVABLE' GROUP BY source_block_id
  ) AS lost
  WHERE block_id = lost.source_block_id`;

/** Puts what stands for lost references into the texts of their blocks. */
export function replaceInText({ raw }: ExportTempDatabase, targetFormat: string): void {
  raw.function("replace_references", { deterministic: true }, (text, list) =>
    replaceReferences(String(text), JSON.parse(String(list)), targetFormat),
  );
  raw.prepare(REPLACE).run();
}

// All at once: one reference can contain another, and so can what replaces it.
function replaceReferences(text: string, lost: readonly LostReference[], targetFormat: string): string {
  const longestFirst = lost.toSorted((a, b) => b.written.length - a.written.length);
  const patterns = longestFirst.map((reference) => `(${formsOf(reference, targetFormat).join("|")})`);
  return text.replace(new RegExp(patterns.join("|"), "g"), (_match, ...groups: unknown[]) => {
    return longestFirst[groups.findIndex((group) => group !== undefined)]!.replacement;
  });
}

/** The ways in which the rules of a format write a reference. */
function formsOf({ written, target }: LostReference, targetFormat: string): string[] {
  const texts = new Set([written, escapeXmlText(written), escapeMarkdownText(written)]);
  const forms = [...texts].map(escapePattern);
  if (targetFormat !== "markdown" || target === null) return forms;
  return [...forms, `\\[\\[${escapePattern(target)}\\|[^\\[\\]]*\\]\\]`];
}

const escapePattern = (text: string): string => text.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&");
