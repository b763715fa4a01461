import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { envelopeSchema, ResearchHitSchema } from "../../../../../shared/vault-query/vault-query-envelope.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import type { VaultActionParts } from "../../block-navigation/vault-action-parts.ts";
import { structuralEnvelope } from "../hydration/structural-envelope.ts";
import { EXCERPT_LENGTH, LONGEST_EXCERPT } from "../shorten-content.ts";
import { CITED_HIT } from "../tool-results/project-vault-hits-for-agent.ts";
import { lookUpBlocks } from "./look-up-blocks.ts";

const DerivationMethodSchema = z.enum([
  "composed",
  "structural",
  "filter-match",
  "lexical-match",
  "semantic-match",
  "hybrid-match",
]);

const CitationHitSchema = ResearchHitSchema.extend({
  datasourceName: z.string(),
  sourceDomain: z.string().nullable(),
  sourceUri: z.string().nullable(),
  derivationMethod: z.string(),
  scopeContext: z.record(z.string(), z.unknown()),
});

/** A receipt doesn't tell what the caller knew of its search: the words may stand under any name. */
const REDACTED = { redacted: true };

export function createCiteAction(parts: VaultActionParts): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "vault.cite",
    name: "Cite Block",
    description:
      "Get one block as a citation: the beginning of its text, with the datastore, the application and the source that it comes from. For what an answer rests on",
    forPeople: { name: "Quote an entry" },
    domain: "vault",
    inputSchema: z.object({
      vaultId: z.string().min(1),
      id: z.int().positive().describe("The id of the block"),
      derivationMethod: DerivationMethodSchema.default("composed").describe("How you came to the block"),
      scopeContext: z
        .record(z.string().max(100), z.unknown())
        .default({})
        .describe("What you know of the search that led to it. It is given back with the citation"),
      excerptChars: z.int().min(20).max(LONGEST_EXCERPT).default(EXCERPT_LENGTH),
    }),
    outputSchema: envelopeSchema(CitationHitSchema),
    forModels: CITED_HIT,
    vaultScoped: true,
    dataScope: undefined,
    tags: ["block", "cite", "ground", "compose", "read"],
    sanitizeInputForReceipt: (input) => ({ ...input, scopeContext: REDACTED }),
    sanitizeOutputForReceipt: ({ hits, scope, ...output }) => ({
      ...output,
      hits: hits.map((hit) => ({ ...hit, scopeContext: REDACTED })),
      scope: { ...scope, applied_filters: { ...REDACTED, id: scope.applied_filters.id } },
    }),
    execute: async ({ vaultId, id, derivationMethod, scopeContext, excerptChars }, invocation) => {
      const question = { appliedFilters: { ...scopeContext, id }, derivationMethod };
      const found = await lookUpBlocks([id], {
        actionId: "vault.cite",
        vaultId,
        invocation,
        parts,
        failureMessage: "Citation query failed for vault.cite",
        excerptLength: excerptChars,
      });
      if ("limitation" in found) return structuralEnvelope({ ...question, limitations: [found.limitation] });
      const hits = found.blocks.map(({ hit, ...origin }) => ({
        ...hit,
        ...origin,
        derivationMethod,
        scopeContext,
      }));
      return structuralEnvelope({
        ...question,
        hits,
        limitations: hits.length === 0 ? ["block-not-found"] : [],
      });
    },
  });
}
