/*
 * Turns what is known of a model and of its compatibility into forms that events can carry. The
 * metadata is rebuilt from chosen fields, so a field added to it later stays out until it is
 * picked here. A verdict is copied whole, and its diagnostics have their messages sanitized one by
 * one. Null or undefined input gives null.
 */
import { sanitizeErrorText } from "../../../../libs/sanitize-error-text.ts";
import type { GgufMetadata } from "../../gguf/read-gguf-metadata.ts";
import type { UtilityCompatibility, UtilityDiagnostic } from "../evaluate-utility-compatibility.ts";
import { traceModelPath } from "./trace-model-path.ts";

/** A model as events may tell of it: without its path, its chat template and whatever else its file holds. */
export function sanitizeModelForEvent(metadata: GgufMetadata | null | undefined) {
  if (!metadata) return null;
  const { modelPath, architecture, modelName, tokenizerModel, quantization } = metadata;
  const { contextLength, fileType, warnings = [] } = metadata;
  return {
    ...(modelPath && traceModelPath(modelPath)),
    ...sanitizeTexts({ architecture, modelName, tokenizerModel, quantization }),
    ...(contextLength !== undefined && { contextLength }),
    ...(fileType !== undefined && { fileType }),
    ...(warnings.length > 0 && { warnings: warnings.map(sanitizeErrorText) }),
  };
}

export function sanitizeCompatibilityForEvent(compatibility: UtilityCompatibility | null | undefined) {
  if (!compatibility) return null;
  const { promptFamily = null, outputParser = null, diagnostics } = compatibility;
  // The spread lets a new field of the verdict through as it is. A missing prompt family or parser
  // becomes null instead of an absent key.
  return { ...compatibility, promptFamily, outputParser, diagnostics: diagnostics.map(sanitizeDiagnostic) };
}

export function sanitizeDiagnostic(diagnostic: UtilityDiagnostic): UtilityDiagnostic {
  return { ...diagnostic, message: sanitizeErrorText(diagnostic.message) };
}

function sanitizeTexts(texts: Readonly<Record<string, string | undefined>>): Record<string, string> {
  // Undefined and empty texts lose their key, so a model without a name gets no modelName.
  return Object.fromEntries(
    Object.entries(texts).flatMap(([name, text]) => (text ? [[name, sanitizeErrorText(text)]] : [])),
  );
}
