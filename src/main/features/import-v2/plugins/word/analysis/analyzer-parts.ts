import type { WordPackage } from "../package/word-package.ts";

/** A document as the analysis of sources reads it. */
export interface AnalyzerParts {
  readonly "document.xml": string;
  readonly "document.xml.rels": string;
  readonly "core.xml": string;
  readonly "app.xml": string;
  readonly "styles.xml"?: string | undefined;
  readonly "numbering.xml"?: string | undefined;
  readonly "comments.xml"?: string | undefined;
  readonly "footnotes.xml"?: string | undefined;
  readonly "endnotes.xml"?: string | undefined;
  readonly package: Pick<WordPackage, "media" | "relationships">;
}

export const createAnalyzerXmlResult = (wordPackage: WordPackage): AnalyzerParts => ({
  "document.xml": wordPackage.documentXml,
  "document.xml.rels": wordPackage.documentRelsXml,
  "core.xml": wordPackage.coreXml,
  "app.xml": wordPackage.appXml,
  "styles.xml": wordPackage.stylesXml,
  "numbering.xml": wordPackage.numberingXml,
  "comments.xml": wordPackage.commentsXml,
  "footnotes.xml": wordPackage.footnotesXml,
  "endnotes.xml": wordPackage.endnotesXml,
  package: wordPackage,
});
