/** What "bridge.resource.list" answers. */
export interface BridgeResourceList {
  readonly resources: readonly {
    readonly uri: string;
    readonly title: string;
    readonly type: "datastore" | "project" | "context-package";
    /** As ISO 8601 text. */
    readonly updatedAt?: string;
  }[];
  readonly nextCursor?: string;
}

/** What "bridge.resource.read" answers. */
export interface BridgeResource {
  readonly uri: string;
  readonly content: string;
  readonly title: string;
}

/** The same in the form of the Model Context Protocol. */
export function toMcpResources({ resources }: BridgeResourceList): object {
  return { resources: resources.map(({ uri, title }) => ({ uri, name: title, mimeType: "text/plain" })) };
}

export function toMcpContents({ uri, content }: BridgeResource): object {
  return { contents: [{ uri, mimeType: "text/plain", text: content }] };
}
