import { type ReactNode, useEffect, useLayoutEffect } from "react";
import { EngineHost } from "../tabs/engine-host.ts";
import { useNotifier, useOwned } from "../toolkit/use-value.ts";
import { HeroPreviewSession, type PreviewListener } from "./hero-preview-session.ts";
import { VideoSurface } from "./video-surface.tsx";

interface HeroPreviewProps extends PreviewListener {
  readonly url: string;
  readonly muted: boolean;
  /** Whether it fills its place; otherwise the whole picture is shown. */
  readonly cover?: boolean;
}

/** Draws the short clip of the title `id`, which plays at once; null where the person wants pages without pictures. */
export function buildHeroPreview(id: string, preview: HeroPreviewProps): ReactNode {
  return EngineHost.instance.loadsImages ? <HeroPreview key={`hero-preview:${id}`} {...preview} /> : null;
}

function HeroPreview({ url, muted, cover = true, ...listener }: HeroPreviewProps) {
  const session = useNotifier(
    useOwned(() => {
      const engine = EngineHost.instance;
      return new HeroPreviewSession({
        url,
        muted,
        listener,
        // Incognito tabs show no previews, so these get the ordinary cookies.
        resolve: (clip) => engine.createMediaUrlForPartition(engine.storageOf(false), clip),
        revoke: (address) => engine.api.revokeMediaUrl(address),
      });
    }),
  );
  useEffect(() => void session.start(), [session]);
  useLayoutEffect(() => session.setMuted(muted), [session, muted]);
  const { controller, size } = session;
  if (!controller) return null;
  return <VideoSurface controller={controller} size={size} playing={false} fit={cover ? "cover" : "contain"} />;
}
