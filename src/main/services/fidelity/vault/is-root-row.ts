export const isRootRow = ({ container }: { readonly container: number | null }): boolean =>
  container === null || container === 0;
