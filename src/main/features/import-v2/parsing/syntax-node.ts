/** A node of any of the syntax trees that content is parsed into. Each kind of node adds fields of its own. */
export interface SyntaxNode {
  readonly type: string;
  readonly children?: readonly SyntaxNode[];
  readonly position?: object | undefined;
  data?: object | undefined;
}
