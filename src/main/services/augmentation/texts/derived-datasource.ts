/** Under this datasource, a vault keeps the texts that were derived from others. */
export const DERIVED_DATASOURCE = "Kestrune";

/** In a query of `block`: the number of the block that a text was derived from. */
export const DERIVED_FROM = "block.metadata ->> '$.augmentation.source_block_id'";
