/** Reads what a model file says of itself and tells whether the embedded utility runtime can use it. */
export interface UtilityModelInspector {
  inspectUtilityModelFile(
    path: string,
  ): Promise<
    { readonly ok: true; readonly realpath: string } | { readonly ok: false; readonly error: string }
  >;
}
