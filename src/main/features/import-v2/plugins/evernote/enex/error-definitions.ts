/*
 * Fixed descriptions of the problems a parser can meet, from which `createParseError` makes single
 * messages. The severity decides what a problem means, not the letter of its code: E005 and E103
 * are warnings. None of these is fatal.
 */
import type { ErrorDefinition } from "./parse-error.ts";

/**
 * Also used for a text over the size limit and for an attachment that couldn't be written. The
 * parsers pass a message of their own with it.
 */
export const E001_MALFORMED_XML: ErrorDefinition = {
  code: "E001",
  category: "xml",
  severity: "error",
  message: "The XML is malformed",
};

/**
 * A warning, so that an export without notes still parses without errors.
 */
export const E005_MISSING_ROOT: ErrorDefinition = {
  code: "E005",
  category: "structure",
  severity: "warning",
  message: "No notes found in ENEX file",
};

export const E103_UNKNOWN_ENML_ELEMENT: ErrorDefinition = {
  code: "E103",
  category: "content",
  severity: "warning",
  message: "Unknown ENML element",
};

export const W004_UNKNOWN_ATTRIBUTE: ErrorDefinition = {
  code: "W004",
  category: "content",
  severity: "warning",
  message: "Unknown attribute",
};

export const W005_PROHIBITED_CSS_CLASS: ErrorDefinition = {
  code: "W005",
  category: "content",
  severity: "warning",
  message: "Prohibited CSS class",
};

export const W006_EVENT_HANDLER_REMOVED: ErrorDefinition = {
  code: "W006",
  category: "content",
  severity: "warning",
  message: "Event handler removed",
};

export const W012_NORMALIZED_HTML_ENTITY: ErrorDefinition = {
  code: "W012",
  category: "content",
  severity: "warning",
  message: "Normalized HTML-style named entities in ENML content",
};

export const I004_EVERNOTE10_FEATURES_DETECTED: ErrorDefinition = {
  code: "I004",
  category: "feature",
  severity: "info",
  message: "The export holds tasks, which Evernote has had since version 10",
};
