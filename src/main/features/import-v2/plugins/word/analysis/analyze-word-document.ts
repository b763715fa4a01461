import { computeDistributionStats } from "../../../shared/distribution-stats.ts";
import { getSizeBucket } from "../../../shared/vocabulary/size-bucket.ts";
import { isFormatted, wordCount } from "../blocks/word-entities.ts";
import type { ParsedDocx, ParsedParagraph, ParsedTable, ParsedTableCell } from "../model/parsed-docx.ts";
import { headingLevelForStyle } from "../model/styles.ts";
import { readXmlElements } from "../xml/read-xml-elements.ts";
import { textOf } from "../xml/xml-element.ts";
import type { AnalyzerParts } from "./analyzer-parts.ts";
import { countPictures } from "./count-pictures.ts";
import type { WordSourceAnalysis } from "./word-source-analysis.ts";

type Section<Name extends keyof WordSourceAnalysis> = WordSourceAnalysis[Name];

export interface AnalyzedFile {
  readonly fileSizeBytes: number;
}

const DRAWINGS = /<(?:\w+:)?drawing[\s/>]/g;
const EMBEDDED_OBJECTS = ["/oleObject", "/package", "/chart", "/diagramData"];
const MAX_APPLICATION_CHARS = 100;
const BUILT_IN_STYLES =
  /^(?:normal(?: \(web\)| indent)?|(?:sub)?title|heading ?\d|toc (?:\d|heading)|list(?: (?:paragraph|bullet|number|continue))?(?: \d)?|body text(?: (?:indent|first indent))?(?: \d)?|(?:intense )?quote|block text|caption|no spacing|header|footer|plain text|(?:footnote|endnote|annotation|balloon) text|table of figures|bibliography|index \d|date|signature|salutation|closing)$/i;

/** Counts what one document holds. */
export function analyzeWordDocument(
  parsed: ParsedDocx,
  parts: AnalyzerParts,
  { fileSizeBytes: size }: AnalyzedFile,
): WordSourceAnalysis {
  const { paragraphs, tables } = parsed;
  const media = collectMedia(parts);
  const documentsWithMedia = flag(media.totalDrawings > 0);
  return {
    version: 1,
    totalDocuments: 1,
    totalParagraphs: paragraphs.length,
    totalTables: tables.length,
    export: {
      fileCount: 1,
      totalFileSizeBytes: size,
      perFileSizeBytes: [size],
      minFileSizeBytes: size,
      maxFileSizeBytes: size,
    },
    temporal: collectTemporal(parsed),
    documentStructure: { ...collectDocumentStructure(parsed), documentsWithMedia },
    formatting: collectFormatting(paragraphs),
    tables: collectTables(tables),
    lists: collectLists(paragraphs),
    media,
    hyperlinks: collectHyperlinks(parsed, parts),
    styles: collectStyles(paragraphs),
    dataQuality: collectDataQuality(parsed, parts),
  };
}

function collectTemporal({ metadata: { created, modified } }: ParsedDocx): Section<"temporal"> {
  const createdAt = created?.toISOString();
  const modifiedAt = modified?.toISOString();
  return {
    ...(createdAt && { earliestCreated: createdAt, latestCreated: createdAt }),
    ...(modifiedAt && { earliestModified: modifiedAt, latestModified: modifiedAt }),
    dateSpanDays: 0,
    documentsByYear: createdAt ? { [created!.getUTCFullYear()]: 1 } : {},
    documentsByMonth: createdAt ? { [createdAt.replace(/-\d\dT.*/, "")]: 1 } : {},
    missingCreatedCount: flag(!created),
    missingModifiedCount: flag(!modified),
  };
}

function collectDocumentStructure({ paragraphs, tables }: ParsedDocx): Section<"documentStructure"> {
  const levels = paragraphs.flatMap(({ headingLevel }) => headingLevel ?? []);
  const counts = [paragraphs.length];
  return {
    paragraphCountStats: computeDistributionStats(counts),
    perDocumentParagraphCounts: counts,
    paragraphCountDistribution: { [getSizeBucket(paragraphs.length)]: 1 },
    totalHeadings: levels.length,
    headingsByLevel: countBy(levels.map((level) => `heading-${level}`)),
    maxHeadingDepth: mostOf(levels),
    documentsWithHeadings: flag(levels.length > 0),
    documentsWithTables: flag(tables.length > 0),
    documentsWithLists: flag(paragraphs.some(({ isListItem }) => isListItem)),
    documentsWithHyperlinks: flag(urlsIn(paragraphs).length > 0),
    documentsWithMedia: 0,
    totalCharacterCount: sum(paragraphs.map(({ fullText }) => fullText.length)),
    totalWordCount: wordsIn(paragraphs),
  };
}

function collectFormatting(paragraphs: readonly ParsedParagraph[]): Section<"formatting"> {
  const formats = paragraphs.flatMap(({ runs }) => runs.map(({ formatting }) => formatting));
  const colors = formats.flatMap(({ fontColor }) => fontColor || []);
  const highlights = formats.flatMap(({ highlight }) => highlight || []);
  return {
    paragraphsWithFormatting: paragraphs.filter(({ runs }) => runs.some(isFormatted)).length,
    boldRunCount: formats.filter(({ bold }) => bold).length,
    italicRunCount: formats.filter(({ italic }) => italic).length,
    underlineRunCount: formats.filter(({ underline }) => underline).length,
    strikethroughRunCount: formats.filter(({ strikethrough }) => strikethrough).length,
    coloredRunCount: colors.length,
    highlightedRunCount: highlights.length,
    distinctFontColors: distinct(colors),
    distinctHighlightColors: distinct(highlights),
    fontFamilyDistribution: countBy(formats.flatMap(({ fontFamily }) => fontFamily || [])),
    fontSizeDistribution: countBy(formats.flatMap(({ fontSize }) => (fontSize > 0 ? String(fontSize) : []))),
    totalRunCount: formats.length,
    alignmentDistribution: countBy(paragraphs.flatMap(({ alignment }) => alignment || [])),
  };
}

function collectTables(allTables: readonly ParsedTable[]): Section<"tables"> {
  const tables = allTables.filter(({ numRows }) => numRows > 0);
  const cells = cellsOf(tables);
  const rowCounts = tables.map(({ numRows }) => numRows);
  const columnCounts = tables.map(({ numColumns }) => numColumns);
  return {
    totalTables: allTables.length,
    tablesWithHeaderRow: tables.filter(({ hasHeaderRow }) => hasHeaderRow).length,
    rowCountStats: computeDistributionStats(rowCounts),
    perTableRowCounts: rowCounts,
    columnCountStats: computeDistributionStats(columnCounts),
    perTableColumnCounts: columnCounts,
    cellsWithColSpan: cells.filter(({ colSpan = 1 }) => colSpan > 1).length,
    cellsWithRowSpan: cells.filter(({ rowSpan }) => rowSpan !== undefined).length,
    totalCells: cells.length,
    emptyCells: cells.filter(({ fullText }) => fullText.trim() === "").length,
  };
}

function collectLists(paragraphs: readonly ParsedParagraph[]): Section<"lists"> {
  // Headings may be numbered like a list.
  const items = paragraphs.filter(({ isListItem, headingLevel }) => isListItem && !headingLevel);
  const levels = items.map(({ listLevel = 0 }) => listLevel);
  const listIdValues = distinct(items.map(({ listId }) => String(listId)));
  return {
    totalListItems: items.length,
    distinctListIds: listIdValues.length,
    itemsByLevel: countBy(levels.map(String)),
    maxNestingDepth: mostOf(levels),
    documentsWithLists: flag(items.length > 0),
    listIdValues,
  };
}

function collectMedia(parts: AnalyzerParts): Section<"media"> {
  const { media } = parts.package;
  const totalDrawings = parts["document.xml"].match(DRAWINGS)?.length ?? 0;
  return {
    totalDrawings,
    totalMediaFiles: media.length,
    totalMediaBytes: sum(media.map(({ sizeBytes }) => sizeBytes)),
    mediaByContentType: countBy(media.map(({ mimeType }) => mimeType)),
    mediaByExtension: countBy(media.map(({ extension }) => extension && `.${extension}`)),
    imageRelationshipCount: countRelationships(parts, "/image"),
    ...countPictures(parts),
    embeddedObjectCount: sum(EMBEDDED_OBJECTS.map((type) => countRelationships(parts, type))),
    documentsWithDrawings: flag(totalDrawings > 0),
  };
}

function collectHyperlinks({ paragraphs, tables }: ParsedDocx, parts: AnalyzerParts): Section<"hyperlinks"> {
  const urls = urlsIn(paragraphs);
  const urlsInTables = urlsIn(cellsOf(tables).flatMap(({ content }) => content));
  const external = urls.filter((url) => /^[a-z][a-z\d+.-]*:/i.test(url));
  return {
    totalHyperlinks: Math.max(countRelationships(parts, "/hyperlink"), urls.length),
    linkCount: urls.length + urlsInTables.length,
    externalHyperlinkCount: external.length,
    internalHyperlinkCount: urls.filter((url) => url.startsWith("#")).length,
    distinctDomains: distinct(external.flatMap((url) => URL.parse(url)?.hostname || [])),
    distinctUrlCount: new Set(urls).size,
    runsWithUrls: urls.length,
    documentsWithHyperlinks: flag(urls.length > 0),
  };
}

function collectStyles(paragraphs: readonly ParsedParagraph[]): Section<"styles"> {
  const met = paragraphs.flatMap(({ style }) => style ?? []);
  const styles = distinct(met);
  const customStyles = styles.filter((style) => !BUILT_IN_STYLES.test(style));
  return {
    distinctStyleCount: styles.length,
    styleDistribution: countBy(met),
    standardHeadingStyles: styles.filter((style) => headingLevelForStyle(style)),
    customStyles,
    unstyledParagraphCount: paragraphs.length - met.length,
    documentsWithCustomStyles: flag(customStyles.length > 0),
  };
}

function collectDataQuality(
  { metadata: { title, author, created, modified }, paragraphs, tables }: ParsedDocx,
  parts: AnalyzerParts,
): Section<"dataQuality"> {
  const facts = readXmlElements(parts["app.xml"], ["Words", "Application"]);
  const factOf = (wanted: string) => facts.filter(({ name }) => name === wanted).map(textOf)[0];
  const told = Number.parseInt(factOf("Words") ?? "", 10);
  const application = factOf("Application");
  const parsedWordCount = wordsIn(paragraphs);
  // Reports take a mismatch for lost text. Word's own count holds that in tables, and is often older than the text.
  const cells = cellsOf(tables);
  const foundWordCount = parsedWordCount + sum(cells.map(({ fullText }) => wordCount(fullText)));
  const isMismatch = told > foundWordCount * 1.5;
  return {
    parseErrorCount: 0,
    emptyMetadataCount: flag(!title && !author && !created && !modified),
    emptyTitleCount: flag(title === ""),
    emptyAuthorCount: flag(author === ""),
    emptyDocumentCount: flag(paragraphs.length === 0),
    skippedEmptyParagraphCount: 0,
    wordCountMismatchCount: flag(isMismatch),
    ...(Number.isInteger(told) && { appXmlWordCount: told }),
    parsedWordCount,
    ...(application !== undefined && { creatorApplication: application.slice(0, MAX_APPLICATION_CHARS) }),
  };
}

function countRelationships(parts: AnalyzerParts, typeEnding: string): number {
  const relationships = readXmlElements(parts["document.xml.rels"], ["Relationship"]);
  return relationships.filter(({ attributes }) => attributes.Type?.endsWith(typeEnding)).length;
}

const cellsOf = (tables: readonly ParsedTable[]): ParsedTableCell[] =>
  tables.flatMap(({ rows }) => rows.flatMap(({ cells }) => cells));

const urlsIn = (paragraphs: readonly ParsedParagraph[]): string[] => paragraphs.flatMap(({ links }) => links);

const wordsIn = (paragraphs: readonly ParsedParagraph[]): number =>
  sum(paragraphs.map(({ fullText }) => wordCount(fullText)));

const flag = (isSo: boolean): number => Number(isSo);
const sum = (numbers: readonly number[]): number => numbers.reduce((total, each) => total + each, 0);
const mostOf = (numbers: readonly number[]): number =>
  numbers.reduce((most, each) => Math.max(most, each), 0);
const distinct = (texts: readonly string[]): string[] => [...new Set(texts)].sort();

function countBy(keys: readonly string[]): Record<string, number> {
  const counts = new Map<string, number>();
  for (const key of keys) counts.set(key, (counts.get(key) ?? 0) + 1);
  return Object.fromEntries(counts);
}
