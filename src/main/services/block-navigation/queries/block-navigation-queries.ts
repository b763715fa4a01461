import { queryBlockContent } from "./query-block-content.ts";
import { readBlockDetails } from "./read-block-details.ts";
import { readBlockHierarchy } from "./read-block-hierarchy.ts";

export const BLOCK_NAVIGATION_QUERIES = {
  blockDetails: readBlockDetails,
  blockHierarchy: readBlockHierarchy,
  blockContents: queryBlockContent,
};
