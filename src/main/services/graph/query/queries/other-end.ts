/*
 * Tells where a relation leads from one end; one that links an entity to itself leads back.
 */
import type { GraphEdge } from "../graph-records.ts";

export const otherEnd = ({ subjectId, objectId }: GraphEdge, entityId: string): string =>
  subjectId === entityId ? objectId : subjectId;
