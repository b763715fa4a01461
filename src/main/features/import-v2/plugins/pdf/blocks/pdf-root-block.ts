import type { PlainRecord } from "../../../../../../../shared/values.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { findUnreadPartsOfPdf } from "../../../shared/pdf/unread-parts-of-pdf.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { createResourceMediaLocation } from "../../../shared/vocabulary/media-location.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { DocumentShapes } from "../../../shared/vocabulary/shapes.ts";
import type { PdfFileExtraction } from "../pdf-plugin-v2.ts";
import type { PdfFileDescriptor } from "../source/pdf-file-descriptor.ts";

/** The block of a whole document, which shows the document itself. */
export function createPdfRootBlock(pdf: PdfFileExtraction): PluginBlockOutput {
  const { descriptor, extraction, resourceUri, sha256 } = pdf;
  const { rootSourceUid, displayName, archiveName, importFileIndex } = descriptor;
  // A copy keeps when it was last changed, but not when it came to be.
  const time = sourceTimeOrEpoch(descriptor.modifiedAt);
  const { textBearingPageCount, emptyPageCount, wordCount, characterCount } = extraction;
  const unreadParts = findUnreadPartsOfPdf(extraction);
  return {
    source_uid: rootSourceUid,
    content: displayName,
    ctime: time,
    mtime: time,
    container: null,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    sequence: importFileIndex,
    metadata: {
      entity: { type: EntityType.Document, subtype: "pdf", properties: mapPdfDocumentProperties(pdf) },
      shape: DocumentShapes.container.file(),
      propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasDocument: true, hasAttachments: true },
      ...(unreadParts && { unreadParts }),
      component_entities: [extractPdfComponentEntity(pdf)],
      original: createPdfDocumentOriginal(pdf),
      processed_data: {
        datasource: "pdf",
        blockType: "pdf_document",
        archiveName,
        sourceFileIndex: importFileIndex,
        resourceUri,
        sha256,
        textPageCount: textBearingPageCount,
        skippedPageCount: emptyPageCount,
        wordCount,
        characterCount,
      },
    },
  };
}

function mapPdfDocumentProperties(pdf: PdfFileExtraction): PlainRecord {
  const { descriptor, extraction, logicalBlocks } = pdf;
  const time = descriptor.modifiedAt?.toISOString();
  return {
    title: descriptor.displayName,
    file_type: "pdf",
    file_size: descriptor.sizeBytes,
    page_count: extraction.pageCount,
    word_count: extraction.wordCount,
    has_extracted_text: logicalBlocks.length > 0,
    created_at: time,
    updated_at: time,
  };
}

function extractPdfComponentEntity({
  descriptor,
  extraction,
  resourceUri,
  sha256,
  stagedSizeBytes,
}: PdfFileExtraction): ComponentEntity {
  const { rootSourceUid, mimeType, modifiedAt } = descriptor;
  const time = modifiedAt?.toISOString();
  const properties = {
    location: createResourceMediaLocation(resourceUri),
    filename: fileNameOf(descriptor),
    size_bytes: stagedSizeBytes,
    mime_type: mimeType,
    extension: "pdf",
    hash: sha256,
    sha256,
    resource_uri: resourceUri,
    page_count: extraction.pageCount,
    created_at: time,
    modified_at: time,
  };
  return {
    component_id: `${rootSourceUid}:attachment:pdf`,
    entity_type: EntityType.Pdf,
    entity_subtype: "uploaded-pdf",
    entity_properties: properties,
    placement: "appended",
    role: "attachment",
    relationship: "attachment",
    source: "metadata",
  };
}

function createPdfDocumentOriginal({ descriptor, extraction }: PdfFileExtraction): PlainRecord {
  const { archiveName, sizeBytes, mimeType } = descriptor;
  const fileName = fileNameOf(descriptor);
  const { pageCount, textBearingPageCount, emptyPageCount } = extraction;
  return { fileName, archiveName, sizeBytes, mimeType, pageCount, textBearingPageCount, emptyPageCount };
}

/** The folder that may stand behind it in the title would hide what kind of file it is. */
const fileNameOf = ({ displayName }: PdfFileDescriptor): string =>
  displayName.replace(/(?<=\.pdf) \(.*\)$/s, "");
