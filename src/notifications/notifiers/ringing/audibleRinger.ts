import { randomUUID } from "node:crypto";
import * as z from "zod/mini";
import type { IncomingCallState } from "../../../ipc/contracts/callContracts.shared.ts";
import { BackgroundTimer } from "../../../lang/backgroundTimer.ts";
import type { Undo } from "../../../lang/undo.shared.ts";
import {
  getRecentOsQuietForCalls,
  isOsQuietForCalls,
} from "../../../platform/nativeHelpers/windowsNotificationState.ts";
import type { RingTone } from "../ringTone.ts";

const RING_CADENCE_MS = 2000;
const RING_TONE_MS = 1000;
const LEASE_RENEW_MS = 2000;
/** Covers the time between the service granting the lease and the answer arriving here. */
const LEASE_SAFETY_MS = 500;

const leaseSchema = z.object({ lease_ms: z.number().check(z.positive()) });

export interface RingerOptions {
  readonly ring: IncomingCallState;
  readonly ringTone: Pick<RingTone, "holdNotifierRingAudio" | "playNotifierRingTone">;
  readonly canRingAudibly: () => boolean;
  /** Sends a request to the call's ring-tone endpoint. */
  readonly requestLease: (body: { readonly owner: string; readonly release?: true }) => Promise<unknown>;
}

/**
 * Rings for one call while the service grants it a lease. The service gives the lease to one device at a time,
 * so that a user with several of them hears one.
 */
export class AudibleRinger {
  readonly #options: RingerOptions;
  readonly #owner = randomUUID();
  readonly #stopping = new AbortController();
  readonly #renewal = new BackgroundTimer(this.#stopping.signal);
  readonly #cadence = new BackgroundTimer(this.#stopping.signal);
  #leaseEndsAt = 0;
  #isRenewing = false;
  #releaseRingTone: Undo | undefined;

  constructor(options: RingerOptions) {
    this.#options = options;
  }

  /** Stays silent while the OS is in a quiet mode, such as a presentation. */
  start(): void {
    if (getRecentOsQuietForCalls()) return;
    void isOsQuietForCalls().then((isQuiet) => isQuiet && this.stop());
    this.#armRenewal();
    void this.#renewLease().then(() => this.#ring());
  }

  stop(): void {
    if (this.#isStopped) return;
    this.#stopping.abort();
    this.#releaseRingTone?.();
    // If this fails, the lease expires.
    this.#options.requestLease({ owner: this.#owner, release: true }).catch(() => {});
  }

  get #isStopped(): boolean {
    return this.#stopping.signal.aborted;
  }

  #armRenewal(): void {
    this.#renewal.arm(LEASE_RENEW_MS, () => {
      this.#armRenewal();
      void this.#renewLease();
    });
  }

  async #renewLease(): Promise<void> {
    if (this.#isStopped || this.#isRenewing || !this.#options.canRingAudibly()) return;
    this.#isRenewing = true;
    const sentAt = Date.now();
    try {
      const lease = leaseSchema.safeParse(await this.#options.requestLease({ owner: this.#owner })).data;
      this.#leaseEndsAt = lease ? sentAt + lease.lease_ms - LEASE_SAFETY_MS : 0;
    } catch {
      // The previous lease is still valid until it ends.
    } finally {
      this.#isRenewing = false;
    }
  }

  #ring(): void {
    if (this.#isStopped) return;
    this.#cadence.arm(RING_CADENCE_MS, () => this.#ring());
    const toneEndsAt = Date.now() + RING_TONE_MS;
    const { ring, ringTone, canRingAudibly } = this.#options;
    if (toneEndsAt >= Math.min(this.#leaseEndsAt, ring.expires_at) || !canRingAudibly()) return;
    this.#releaseRingTone ??= ringTone.holdNotifierRingAudio();
    void ringTone.playNotifierRingTone();
  }
}
