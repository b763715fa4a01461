/*
 * Builds the analysis of one export while its notes stream by. The analyzer owns a set of
 * collectors, each with running counts of its own; `add` hands a note to all of them, and `finish`
 * joins their results with the facts of the file into one `EnexSourceAnalysis`. Use one analyzer
 * per file and call `finish` after the last `add`, because parts of the result are the live
 * counters themselves.
 */
import type { EnexExportAttributes, EnexNote } from "../enex/enex-note.ts";
import { collectContent } from "./collect-content.ts";
import { collectDataQuality, type ValidationMessages } from "./collect-data-quality.ts";
import { collectNoteFacts } from "./collect-note-facts.ts";
import { collectResources } from "./collect-resources.ts";
import { collectTags } from "./collect-tags.ts";
import { collectTemporal } from "./collect-temporal.ts";
import type { EnexSourceAnalysis } from "./source-analysis.ts";

export interface EnexFileFacts {
  readonly fileName: string;
  readonly fileSizeBytes: number;
}

/** Describes an export of which each note is seen once, after `processEnexNote`, and none is kept. */
export class EnexNotesAnalyzer {
  readonly #temporal = collectTemporal();
  readonly #tags = collectTags();
  readonly #content = collectContent();
  readonly #resources = collectResources();
  readonly #facts = collectNoteFacts();
  readonly #quality = collectDataQuality();
  #totalNotes = 0;

  add(note: EnexNote): void {
    this.#totalNotes += 1;
    for (const section of [
      this.#temporal,
      this.#tags,
      this.#content,
      this.#resources,
      this.#facts,
      this.#quality,
    ]) {
      section.add(note);
    }
  }

  /**
   * Describes a single file, hence the count of 1 for files and notebooks; `mergeEnexAnalyses`
   * joins several. The messages are counted here, so they must be complete before the call.
   */
  finish(
    { application, version, exportDate }: EnexExportAttributes,
    { fileName, fileSizeBytes }: EnexFileFacts,
    messages: ValidationMessages,
  ): EnexSourceAnalysis {
    const totalNotes = this.#totalNotes;
    // Spreading `false` adds nothing, so an attribute that the export lacks leaves no key.
    // `notebookNameOf` turns "Work.enex" into "Work" but keeps ".enex" whole, since a character
    // must precede the ending.
    return {
      version: 1,
      totalNotes,
      export: {
        ...(application !== undefined && { application }),
        ...(version !== undefined && { version }),
        ...(exportDate !== undefined && { exportDate }),
        fileCount: 1,
        totalFileSizeBytes: fileSizeBytes,
      },
      temporal: this.#temporal.finish(),
      notebooks: { count: 1, notesByNotebook: { [notebookNameOf(fileName)]: totalNotes } },
      tags: this.#tags.finish(),
      ...this.#content.finish(),
      resources: this.#resources.finish(),
      ...this.#facts.finish(),
      dataQuality: this.#quality.finish(messages, exportDate),
    };
  }
}

/** @uncalled For notes that are all in memory. The importer adds one after the other. */
export function analyzeEnexNotes(
  notes: Iterable<EnexNote>,
  exportAttributes: EnexExportAttributes,
  file: EnexFileFacts,
  messages: ValidationMessages,
): EnexSourceAnalysis {
  const analyzer = new EnexNotesAnalyzer();
  for (const note of notes) analyzer.add(note);
  return analyzer.finish(exportAttributes, file, messages);
}

/** Evernote exports a notebook into a file of its name. */
const notebookNameOf = (fileName: string): string => fileName.replace(/(?<=.)\.enex$/i, "");
