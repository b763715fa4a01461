import { Component, type ReactNode } from "react";
import { writeLog } from "../bridge/write-log.ts";
import { Problem } from "../problems/problem.tsx";

interface Props {
  /** Where the user is. What failed there may work elsewhere. */
  readonly place?: string;
  readonly children: ReactNode;
}

/** Keeps the frame when a screen fails. Trying again means a new page: what failed to load would stay failed in this one. */
export class ScreenBoundary extends Component<Props, { error: unknown }> {
  override state = { error: null as unknown };

  static getDerivedStateFromError(error: unknown) {
    return { error };
  }

  override componentDidCatch(error: unknown): void {
    writeLog("error", "A screen failed", { error });
  }

  override componentDidUpdate({ place }: Props): void {
    if (this.state.error !== null && place !== this.props.place) this.setState({ error: null });
  }

  override render(): ReactNode {
    if (this.state.error === null) return this.props.children;
    return (
      <div className="max-w-2xl px-5 py-6">
        <Problem
          what="This screen could not be shown."
          error={this.state.error}
          onRetry={() => window.location.reload()}
        />
      </div>
    );
  }
}
