/*
 * Shows a workspace's logo image, or its initials as an SVG while there is no loaded image. The
 * image element is present but hidden during loading, and its load and error events decide which
 * of the two is visible.
 */
import { useEffect, useState } from "react";
import { listenToWindow } from "../../kit/windowEvents.ts";
import { computeServerInitials, getInitialsHue } from "./workspaceNames.ts";

interface ServerLogoProps {
  readonly source: string | undefined;
  readonly title: string;
  readonly url: string;
}

/** Shows the initials until the logo has loaded. */
export function ServerLogo({ source, title, url }: ServerLogoProps) {
  // Holds the source that loaded, not a flag, so a changed source falls back to the initials until
  // it has loaded itself.
  const [loaded, setLoaded] = useState<string>();
  const [attempt, setAttempt] = useState(0);
  // Also true when both are undefined, so a workspace without a logo does not listen for "online".
  const isLoaded = loaded === source;

  // Retry the logo on 'online', because the app often starts before the network is up.
  useEffect(() => {
    if (isLoaded) return;
    // The count is the image's key, so raising it creates a new element, which requests the logo
    // again.
    return listenToWindow("online", () => setAttempt((count) => count + 1));
  }, [isLoaded]);

  return (
    <>
      {source && (
        <img
          key={attempt}
          src={source}
          alt={title}
          draggable={false}
          hidden={!isLoaded}
          onLoad={() => setLoaded(source)}
          onError={() => setLoaded(undefined)}
        />
      )}
      {!(source && isLoaded) && (
        <svg className="initials" viewBox="0 0 32 32" aria-hidden="true">
          <rect width="32" height="32" fill={getInitialsHue(url || title)} />
          <text x="16" y="16">
            {computeServerInitials(title, url)}
          </text>
        </svg>
      )}
    </>
  );
}
