/**
 * As SQL: the chosen files of an entry, as JSON, since it can be several. Contacts of older vaults may name only the folder
 * in which their file lay, and that file beside it.
 */
export const filesOf = (row: string): string => `iif(json_valid(${row}.metadata), coalesce(
  iif(${row}.metadata ->> '$.sourceFile' NOT LIKE '%.vcf%', ${row}.metadata -> '$.processed_data.sourceFileName', NULL),
  ${row}.metadata -> '$.sourceFile'), NULL)`;
