/*
 * Turns tagged artifact sections of Claude messages into claudeArtifact nodes. One finder, made
 * from the tag names, and one builder serve three searches of the tree: in html nodes, in
 * paragraphs and in text nodes. The builder reads the attributes of the tag, keeps the body as
 * unparsed text and derives a class name from the type.
 */
import type { Literal } from "mdast";
import type { MarkdownPass } from "./markdown-pass.ts";
import { parseTagAttributes } from "./parse-tag-attributes.ts";
import type { RenderedNodeData } from "./rendered-node-data.ts";
import { replaceSectionParagraphs, replaceSections } from "./replace-sections.ts";
import { sectionFinder, type TaggedSection } from "./tagged-sections.ts";

export const ARTIFACT_TAG_NAMES = ["antArtifact", "artifact"] as const;

/**
 * The order decides when a type contains several of these words, because the first match wins.
 */
const ARTIFACT_KINDS = ["code", "react", "mermaid", "markdown", "html", "svg"] as const;

export type ClaudeArtifactKind = (typeof ARTIFACT_KINDS)[number] | "document" | "unknown";

export interface ClaudeArtifactPassOptions {
  readonly tagNames?: readonly string[];
  readonly parseAttributes?: boolean;
}

export interface ClaudeArtifactNode extends Literal {
  type: "claudeArtifact";
  data: RenderedNodeData & {
    identifier?: string | undefined;
    artifactType?: string | undefined;
    language?: string | undefined;
    title?: string | undefined;
    tagName: string;
  };
}

declare module "mdast" {
  interface RootContentMap {
    claudeArtifact: ClaudeArtifactNode;
  }
}

export function claudeArtifactPass({
  tagNames = ARTIFACT_TAG_NAMES,
  parseAttributes = true,
}: ClaudeArtifactPassOptions = {}): MarkdownPass {
  const findSections = sectionFinder(tagNames);
  const build = (section: TaggedSection) => toArtifactNode(section, parseAttributes);
  // The searches change the same tree, so each one works on what the one before it left.
  return (tree) => {
    replaceSections(tree, "html", findSections, build);
    replaceSectionParagraphs(tree, findSections, build);
    replaceSections(tree, "text", findSections, build);
  };
}

export function classifyClaudeArtifact(type: string | undefined): ClaudeArtifactKind {
  // An empty type counts as none. Otherwise a part of the type is enough:
  // "application/vnd.ant.react" is react, while "application/json" contains no listed word and
  // becomes document.
  if (!type) return "unknown";
  return ARTIFACT_KINDS.find((kind) => type.includes(kind)) ?? "document";
}

function toArtifactNode(section: TaggedSection, parseAttributes: boolean): ClaudeArtifactNode {
  // Without parsing, the map is empty, so all four fields are undefined and the class ends in
  // "unknown".
  const attributes = parseAttributes ? parseTagAttributes(section.attributes) : new Map<string, string>();
  // The longer attribute name wins when a tag has both; the same holds for language and lang.
  const identifier = attributes.get("identifier") ?? attributes.get("id");
  const artifactType = attributes.get("type");
  const language = attributes.get("language") ?? attributes.get("lang");
  const title = attributes.get("title");
  return {
    type: "claudeArtifact",
    value: section.body.trim(),
    data: {
      identifier,
      artifactType,
      language,
      title,
      tagName: section.tagName,
      hName: "div",
      hProperties: {
        className: ["claude-artifact", `claude-artifact-${classifyClaudeArtifact(artifactType)}`],
        "data-identifier": identifier,
        "data-type": artifactType,
        "data-language": language,
        "data-title": title,
        "data-platform": "claude",
      },
    },
  };
}
