/** Under this datasource, a vault keeps the texts that were derived from others. */
export const DERIVED_DATASOURCE = "Kestrune";
