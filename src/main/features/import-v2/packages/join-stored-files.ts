const ADDRESS_START = "res://";

/** Gives a query a row for each address of a stored file in a block's metadata, whose file `STORED_FILE_NAME` is. */
export const joinStoredFiles = (metadata: string): string => `
  CROSS JOIN json_tree(
    iif(instr(${metadata}, '${ADDRESS_START}') AND json_valid(${metadata}), ${metadata}, 'null')
  ) AS stored_file ON type = 'text' AND substr(value, 1, ${ADDRESS_START.length}) = '${ADDRESS_START}'`;

export const STORED_FILE_NAME = `substr(stored_file.value, ${ADDRESS_START.length + 1})`;
