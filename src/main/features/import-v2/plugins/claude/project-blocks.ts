import type { AbstractBasePlugin } from "../../framework/abstract-base-plugin.ts";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { blockifyMarkdown } from "../../shared/markdown/blockify-markdown.ts";
import { blockifyTypedText } from "../../shared/markdown/blockify-typed-text.ts";
import type { BlockifyMarkdownOptions } from "../../shared/markdown/markdown-walk.ts";
import { type EntryKind, reportFailedEntry } from "../../shared/report-failed-entry.ts";
import { sanitizePathSegment } from "../ai-conversations/blockify-turn-text.ts";
import { extractClaudeDocumentEntity, extractClaudeProjectEntity, fileNameOf } from "./export-entities.ts";
import type { ClaudeProject, ProjectDocument } from "./export-records.ts";
import { exportTime } from "./export-time.ts";
import { isPlainTextFile, isRawContentFile } from "./is-raw-content-file.ts";
import { AS_IT_STANDS } from "./turn-text.ts";
import { withoutLong } from "./without-long.ts";

/** A longer document, or one with more blocks, is kept in one piece. */
export const MAX_PROJECT_DOC_CONTENT_CHARS = 2_000_000;
export const MAX_PROJECT_DOC_CHILD_BLOCKS = 20_000;

const DOCUMENTS: EntryKind = { entry: ["document", "documents"] };

/** Makes the blocks of projects with their documents. */
export class ProjectBlocks {
  readonly #createBlock: AbstractBasePlugin["createBlock"];
  readonly #context: PluginContext;
  readonly #noteError: () => void;
  readonly #documentUids = new Set<string>();

  constructor(createBlock: AbstractBasePlugin["createBlock"], context: PluginContext, noteError: () => void) {
    this.#createBlock = createBlock;
    this.#context = context;
    this.#noteError = noteError;
  }

  /** What fails costs one document. */
  async *build(project: ClaudeProject, projectUid: string): AsyncGenerator<readonly PluginBlockOutput[]> {
    yield [this.buildProjectRootBlock(project, projectUid)];
    for (const [index, document] of (project.docs ?? []).entries()) {
      const uid = this.#nameOf(document, projectUid, index);
      try {
        yield await this.#buildDocument(document, uid, projectUid, index);
      } catch (error) {
        reportFailedEntry(DOCUMENTS, { uid, name: fileNameOf(document), error }, this.#context);
        this.#noteError();
      }
    }
  }

  /** Two projects may hold the same document. */
  #nameOf({ uuid }: ProjectDocument, projectUid: string, index: number): string {
    if (!uuid) return `unknown_${projectUid}_${index}`;
    const uid = this.#documentUids.has(uuid) ? `${uuid}_${projectUid}_${index}` : uuid;
    this.#documentUids.add(uid);
    return uid;
  }

  buildProjectRootBlock(project: ClaudeProject, projectUid: string): PluginBlockOutput {
    return this.#createBlock(projectUid, project.name || "Untitled Project", {
      ctime: exportTime(project.created_at),
      mtime: exportTime(project.updated_at),
      structure_type: "set",
      is_boundary: true,
      is_entry: false,
      metadata: {
        ...extractClaudeProjectEntity(project),
        original: { ...project, docs: project.docs?.map(toOriginal) },
        // An asterisk in a title is one.
        processed_data: { blockType: "project", datasource: "claude", contentType: "raw" },
      },
    });
  }

  async #buildDocument(
    document: ProjectDocument,
    uid: string,
    projectUid: string,
    index: number,
  ): Promise<PluginBlockOutput[]> {
    const block = this.buildProjectDocumentBlock(document, uid, projectUid, index);
    const children = await this.blockifyProjectDocumentContent(document, projectUid, block);
    if (children.length === 0 && document.content?.trim()) block.content = document.content;
    return [block, ...children];
  }

  buildProjectDocumentBlock(
    document: ProjectDocument,
    uid: string,
    projectUid: string,
    index: number,
  ): PluginBlockOutput {
    return this.#createBlock(uid, fileNameOf(document), {
      ctime: exportTime(document.created_at),
      mtime: exportTime(document.updated_at || document.created_at),
      is_boundary: true,
      is_entry: true,
      container: projectUid,
      sequence: index,
      metadata: {
        ...extractClaudeDocumentEntity(document),
        original: toOriginal(document),
        processed_data: { blockType: "project_document", datasource: "claude", contentType: "raw" },
      },
    });
  }

  async blockifyProjectDocumentContent(
    document: ProjectDocument,
    projectId: string,
    block: PluginBlockOutput,
  ): Promise<PluginBlockOutput[]> {
    const { logger, pushWarning } = this.#context;
    const text = document.content ?? "";
    const name = fileNameOf(document);
    const docId = block.source_uid;
    if (text.trim() === "") return [];
    if (isRawContentFile(name)) {
      logger.debug("[Claude] Code/markup project document, creating raw content block", { docId });
      return [this.buildRawContentBlock(block, text)];
    }
    const keepWhole = (code: string, logged: string, reason: string, details: object) => {
      logger.warn(logged, { projectId, docId, ...details });
      const message = `Skipped blockifying project doc ${docId} due to ${reason}`;
      pushWarning({ code, message, details: { projectId, docId, ...details } });
      return [this.buildRawContentBlock(block, text)];
    };
    if (text.length > MAX_PROJECT_DOC_CONTENT_CHARS) {
      return keepWhole(
        "CLAUDE_PROJECT_DOC_TOO_LARGE",
        "Skipping oversized Claude project document content blockification",
        "content size limit",
        { contentChars: text.length, maxChars: MAX_PROJECT_DOC_CONTENT_CHARS },
      );
    }
    const children = await blockifyDocument(text, name, projectId, block);
    if (children.length <= MAX_PROJECT_DOC_CHILD_BLOCKS) return children;
    return keepWhole(
      "CLAUDE_PROJECT_DOC_TOO_MANY_BLOCKS",
      "Skipping oversized Claude project document block output",
      "excessive block count",
      { childBlocks: children.length, maxChildBlocks: MAX_PROJECT_DOC_CHILD_BLOCKS },
    );
  }

  buildRawContentBlock(document: PluginBlockOutput, text: string): PluginBlockOutput {
    const { source_uid: container, ctime, mtime } = document;
    return this.#createBlock(`${container}_content`, text, {
      ctime,
      mtime,
      container,
      metadata: {
        processed_data: { blockType: "project_document_content", datasource: "claude", contentType: "raw" },
      },
    });
  }
}

const toOriginal = (document: ProjectDocument) => ({ ...document, content: withoutLong(document.content) });

async function blockifyDocument(
  text: string,
  name: string,
  projectId: string,
  { source_uid: noteId, ctime, mtime }: PluginBlockOutput,
): Promise<PluginBlockOutput[]> {
  const notePath = `claude-projects/${sanitizePathSegment(projectId)}/${sanitizePathSegment(name)}`;
  const options: BlockifyMarkdownOptions = {
    flavor: "gfm",
    includeFileRoot: false,
    includeDefinitions: true,
    stableIdContext: {
      noteId,
      noteTitle: name,
      noteCreated: ctime.toISOString(),
      noteModified: mtime.toISOString(),
      notePath,
    },
    defaultCtime: ctime,
    defaultMtime: mtime,
  };
  if (!isPlainTextFile(name)) return (await blockifyMarkdown(text, name, notePath, options)).blocks;
  return blockifyTypedText(text, options).map((block) => ({
    ...block,
    metadata: { ...block.metadata, processed_data: AS_IT_STANDS },
  }));
}
