import { useRef } from "react";
import { hasErrorCode, isOutOfReach } from "../backend/api-exception.ts";

interface Once {
  work(): Promise<unknown>;
  /** How the server refuses what it has done before. */
  readonly refusal: string;
  /** Fails unless it was really done. */
  confirm(): Promise<unknown>;
}

/**
 * For what the server does only once, such as making an account: when its answer got lost, the next try of the same is
 * refused, though all is well. `what` tells the tries apart.
 */
export function useOnce(): (what: string, once: Once) => Promise<void> {
  const unanswered = useRef<string | null>(null);
  return async (what, { work, refusal, confirm }) => {
    const isRepeated = unanswered.current === what;
    try {
      await work();
    } catch (error) {
      if (isOutOfReach(error)) unanswered.current = what;
      if (!isRepeated || !hasErrorCode(error, refusal)) throw error;
      await confirm().catch(() => {
        throw error;
      });
    }
  };
}
