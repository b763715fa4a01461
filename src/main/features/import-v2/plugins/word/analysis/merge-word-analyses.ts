/*
 * Folds the analyses of several documents into one of the same shape. The walk goes from the
 * record to its sections and on to the counts within them, and gathers the values of one name
 * before it merges them. How they merge depends on their type and then on their name, so renaming
 * a field can change its result. Statistics, the day span and the number of styles cannot be added
 * up; they are worked out anew from the merged lists, dates and counts.
 */
import { isRecord, type PlainRecord } from "../../../../../../../shared/values.ts";
import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import type { WordSourceAnalysis } from "./word-source-analysis.ts";

const MS_PER_DAY = 86_400_000;
/**
 * Lists with such names, like distinctDomains, lose their repeats; listIdValues and
 * perFileSizeBytes keep theirs.
 */
const UNITED_LISTS = /^(?:distinct|standard|custom)/;

/** One analysis of all documents. Lists that are as long as the import are joined once, not for each document anew. */
export function mergeWordAnalyses(analyses: readonly WordSourceAnalysis[]): WordSourceAnalysis {
  const [first] = analyses;
  if (!first) throw new Error("mergeWordAnalyses: at least one analysis is required");
  // A single analysis comes back as the same object, not as a copy.
  if (analyses.length === 1) return first;
  const merged = mergeRecords(analyses as unknown as readonly PlainRecord[]) as unknown as WordSourceAnalysis;
  const { temporal, documentStructure, tables, styles } = merged;
  // The merged values are spread first, so that the ones below replace sums without meaning: three
  // analyses would otherwise give version 3.
  return {
    ...merged,
    version: 1,
    temporal: { ...temporal, dateSpanDays: spanInDays(temporal) },
    documentStructure: {
      ...documentStructure,
      paragraphCountStats: computeDistributionStats(documentStructure.perDocumentParagraphCounts),
    },
    tables: {
      ...tables,
      rowCountStats: computeDistributionStats(tables.perTableRowCounts),
      columnCountStats: computeDistributionStats(tables.perTableColumnCounts),
    },
    styles: { ...styles, distinctStyleCount: Object.keys(styles.styleDistribution).length },
  };
}

/**
 * A name that some records lack is merged from the others alone, so optional values need no
 * placeholder.
 */
function mergeRecords(records: readonly PlainRecord[], merge = mergeValues): PlainRecord {
  const valuesByName = new Map<string, unknown[]>();
  for (const record of records) {
    for (const [name, value] of Object.entries(record)) {
      const values = valuesByName.get(name);
      if (values) values.push(value);
      else valuesByName.set(name, [value]);
    }
  }
  return Object.fromEntries([...valuesByName].map(([name, values]) => [name, merge(name, values)]));
}

function mergeValues(_name: string, sections: readonly unknown[]): unknown {
  return isRecord(sections[0])
    ? mergeRecords(sections as PlainRecord[], mergeSectionValues)
    : addUp(sections);
}

/** The name of a value tells how it is merged; most are numbers that add up. */
function mergeSectionValues(name: string, values: readonly unknown[]): unknown {
  // The type of the first value stands for that of all the others.
  const [first] = values;
  // Their names come from the documents.
  if (isRecord(first)) return mergeRecords(values as PlainRecord[], (_, counts) => addUp(counts));
  if (Array.isArray(first)) {
    const joined = (values as unknown[][]).flat();
    return UNITED_LISTS.test(name) ? [...new Set(joined)] : joined;
  }
  if (name === "creatorApplication") return first;
  // Times compare as texts, which gives their true order as long as they share one ISO form and
  // zone.
  if (/^(?:min|earliest)[A-Z]/.test(name)) return inOrder(values)[0];
  if (/^(?:max|latest)[A-Z]/.test(name)) return inOrder(values).at(-1);
  return addUp(values);
}

/** Numbers, or times as texts. */
const inOrder = (values: readonly unknown[]): unknown[] =>
  values.toSorted((one, other) => (one! < other! ? -1 : Number(one! > other!)));

const addUp = (numbers: readonly unknown[]): number =>
  (numbers as number[]).reduce((total, each) => total + each, 0);

function spanInDays({ earliestCreated, latestCreated }: WordSourceAnalysis["temporal"]): number {
  if (!earliestCreated || !latestCreated) return 0;
  // From 1 January 00:00 to 11 January 12:00 it is 10.5 days, which round to 11.
  return Math.round((Date.parse(latestCreated) - Date.parse(earliestCreated)) / MS_PER_DAY);
}
