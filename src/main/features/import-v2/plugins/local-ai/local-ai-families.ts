import { EntityType } from "../../shared/vocabulary/entity-type.ts";

/** What the home of an assistant holds, in the order in which it is shown. Datastores keep these names. */
export const LOCAL_AI_CONTAINER_FAMILIES = [
  "conversations",
  "config",
  "agents",
  "commands",
  "skills",
  "accounts",
] as const;
export type LocalAiFamily = (typeof LOCAL_AI_CONTAINER_FAMILIES)[number];

interface EntityKind {
  readonly type: EntityType;
  readonly subtype: string;
}

export interface LocalAiFamilySchema {
  readonly label: string;
  readonly containerEntity: EntityKind;
  /** Of what consists of several files, such as a skill. */
  readonly artifactRootEntity: EntityKind;
}

const COLLECTION: EntityKind = { type: EntityType.Collection, subtype: "generic" };
const LABELS: Readonly<Record<LocalAiFamily, string>> = {
  conversations: "Conversations",
  config: "Instructions and settings",
  agents: "Agents",
  commands: "Commands",
  skills: "Skills",
  accounts: "Accounts",
};

export function getLocalAiFamilySchema(family: LocalAiFamily): LocalAiFamilySchema {
  return { label: LABELS[family], containerEntity: COLLECTION, artifactRootEntity: COLLECTION };
}

export function isLocalAiFamily(name: unknown): name is LocalAiFamily {
  return LOCAL_AI_CONTAINER_FAMILIES.some((family) => family === name);
}
