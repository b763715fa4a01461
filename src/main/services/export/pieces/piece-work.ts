import { planTransformations } from "../rendering/planning/plan-transformations.ts";
import { writeDocuments } from "../rendering/write-documents.ts";
import type { PieceContext } from "./piece-context.ts";

const WORK = { planTransformations, writeDocuments };

type Work = typeof WORK;
export type PieceWorkName = keyof Work;
export type PieceOf<Name extends PieceWorkName> = Parameters<Work[Name]>[1];
export type ResultOf<Name extends PieceWorkName> = ReturnType<Work[Name]>;

/** What can be done for some blocks at a time: it reads the working database and leaves all changes of it to its stage. */
export const PIECE_WORK: {
  readonly [Name in PieceWorkName]: (context: PieceContext, piece: PieceOf<Name>) => ResultOf<Name>;
} = WORK;
