/*
 * Gathers the block readers in one record, whose keys are the names by which a caller picks a
 * query.
 */
import { queryBlockContent } from "./query-block-content.ts";
import { readBlockDetails } from "./read-block-details.ts";
import { readBlockHierarchy } from "./read-block-hierarchy.ts";
import { readBlockSurroundings } from "./read-block-surroundings.ts";

export const BLOCK_NAVIGATION_QUERIES = {
  blockDetails: readBlockDetails,
  blockHierarchy: readBlockHierarchy,
  blockSurroundings: readBlockSurroundings,
  blockContents: queryBlockContent,
};
