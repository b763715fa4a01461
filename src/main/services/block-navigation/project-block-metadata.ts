type Metadata = Readonly<Record<string, unknown>>;

const DEFAULT_ENTITIES_LIMIT = 5;

/** What a caller needs of a block's metadata: not the record as it was imported, and only a few of its parts. */
export function projectBlockMetadata(
  metadata: Metadata | null | undefined,
  {
    componentEntitiesLimit: limit = DEFAULT_ENTITIES_LIMIT,
  }: { readonly componentEntitiesLimit?: number } = {},
): Record<string, unknown> {
  const { original, component_entities: entities, ...projected } = metadata ?? {};
  if (limit === 0 || !Array.isArray(entities) || entities.length === 0) return projected;
  return {
    ...projected,
    component_entities: entities.slice(0, limit),
    ...(entities.length > limit && { component_entities_total: entities.length }),
  };
}
