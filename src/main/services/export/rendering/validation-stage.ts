import { closeSync, openSync, readSync } from "node:fs";
import { StringDecoder } from "node:string_decoder";
import { messageOf } from "../../../libs/message-of.ts";
import type { ExportPipelineStage } from "../pipeline/export-pipeline-stage.ts";
import type { ExportStageContext } from "../pipeline/export-stage-context.ts";

const MOST_ACCEPTED_LOSSINESS = 0.5;
const CHUNK_BYTES = 1 << 16;
const END_OF_BODY = "</en-note>\n]]>";

interface RenderedNote {
  readonly filename: string;
}

/** Looks back at what was written. What it finds is told, and never stops an export. */
export class ValidationStage implements ExportPipelineStage {
  readonly name = "validation";
  readonly requiresTables = ["export_queue"];
  readonly requiresMetadata = ["formatRendering"] as const;
  readonly providesMetadata = "validation";
  readonly parallelizable = false;

  async execute(context: ExportStageContext): Promise<void> {
    const { logger, stages, tempDb, targetFormat } = context;
    context.require("formatRendering");
    logger.info("Starting validation");
    const failed = tempDb.countFailedTrees();
    const errors = failed > 0 ? [`${failed} files failed to export`] : [];
    const warnings: string[] = [];
    const { averageLossiness = 0 } = stages.rulesAnalysis ?? {};
    if (averageLossiness > MOST_ACCEPTED_LOSSINESS) {
      warnings.push(`High average lossiness: ${(averageLossiness * 100).toFixed(1)}%`);
    }
    const { unresolvable = 0 } = stages.referenceResolution ?? {};
    if (unresolvable > 0) warnings.push(`${unresolvable} unresolved references`);
    if (targetFormat === "enex") warnings.push(...(await checkNotes(context)));

    context.provide("validation", { passed: errors.length === 0, warnings, errors });
    if (errors.length > 0) logger.warn("Validation completed with errors", { errors, warnings });
    else if (warnings.length > 0) logger.warn("Validation completed with warnings", { warnings });
    else logger.info("Validation passed");
  }
}

async function checkNotes({ tempDb, fsApi, renderDir, logger }: ExportStageContext): Promise<string[]> {
  const { validateEnml } = await import("../../../features/import-v2/shared/enml/validate-enml.ts");
  const warnings: string[] = [];
  let filesChecked = 0;
  let totalIssues = 0;
  const notes = tempDb.execute<RenderedNote>("SELECT filename FROM export_queue WHERE status = 'COMPLETED'");
  for (const { filename } of notes) {
    try {
      const text = readBeginning(fsApi.toPhysicalPath(fsApi.join(renderDir, filename)));
      const { issues, errorCount } = validateEnml(extractNoteContent(text));
      filesChecked++;
      totalIssues += errorCount;
      const elements = new Set<string>();
      const attributes = new Set<string>();
      for (const { element, attribute } of issues) {
        if (attribute) attributes.add(`${attribute} on <${element}>`);
        else elements.add(element);
      }
      const tell = (what: string, found: ReadonlySet<string>) => {
        if (found.size > 0) warnings.push(`ENML validation: ${filename} ${what}: ${[...found].join(", ")}`);
      };
      tell("contains disallowed elements", elements);
      tell("has prohibited attributes", attributes);
    } catch (error) {
      logger.debug("Could not validate ENML for file", { filename, error: messageOf(error) });
    }
  }
  if (totalIssues > 0) logger.warn("ENML validation found issues", { filesChecked, totalIssues });
  else if (filesChecked > 0) logger.info("ENML validation passed", { filesChecked });
  return warnings;
}

/** What follows the body are files, which can be larger than any text. */
function readBeginning(path: string): string {
  const file = openSync(path, "r");
  try {
    const decoder = new StringDecoder();
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    let text = "";
    for (let length = readSync(file, buffer); length > 0; length = readSync(file, buffer)) {
      const searchedFrom = Math.max(0, text.length - END_OF_BODY.length);
      text += decoder.write(buffer.subarray(0, length));
      if (text.includes(END_OF_BODY, searchedFrom)) break;
    }
    return text;
  } finally {
    closeSync(file);
  }
}

/** What stands in the character data of a note's content. */
function extractNoteContent(text: string): string {
  const start = text.indexOf("<en-note");
  const end = text.lastIndexOf("</en-note>");
  if (start < 0 || end < 0) throw new Error("The file has no note");
  return text.slice(start, end + "</en-note>".length);
}
