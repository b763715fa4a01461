/** A condition that rows fulfil whose column has one of these texts. Nothing in a text can end its literal. */
export function matchValues(column: string, values: readonly string[]): string {
  const literals = values.map((value) => `'${value.replaceAll("'", "''")}'`);
  return literals.length === 1 ? `${column} = ${literals[0]}` : `${column} IN (${literals.join(", ")})`;
}
