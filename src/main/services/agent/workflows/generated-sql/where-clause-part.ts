import { z } from "zod";

/** A condition with a "?" for each of its values. */
export const WhereClausePartSchema = z.object({
  clause: z.string(),
  params: z.array(z.union([z.string(), z.number()])).readonly(),
});
export type WhereClausePart = z.output<typeof WhereClausePartSchema>;
export type SqlParameter = WhereClausePart["params"][number];
