/** Raise it whenever texts come to be read or found differently: the next import of each source then parses all of it anew. */
export const PARSER_VERSION = "8";
