import type { Service } from "../../../service/service.ts";
import type { Application } from "../application.ts";

export const BYTES_PER_SECOND = 96_000;

/** Follows what the service receives of Larkspur's transcriptions. */
export function listenToTranscription({
  service,
  waitFor,
}: Pick<Application, "waitFor"> & { readonly service: Service }) {
  const findStreams = () => service.transcription.streams.filter(({ isDrained }) => !isDrained);

  return {
    /** Waits until the service has received this much from both sides, and returns the streams. */
    async hear(seconds: number) {
      await waitFor(`${seconds} s of both sides`, () => {
        const streams = findStreams();
        return (
          streams.length === 2 &&
          streams.every(({ committedBytes }) => committedBytes >= seconds * BYTES_PER_SECOND)
        );
      });
      return findStreams();
    },

    /** Waits until the last meeting is closed, with all of its sound. */
    async waitForEnd(): Promise<void> {
      await waitFor("the meeting to be closed", () => {
        const meeting = service.meetings.list("larkspur").at(-1)!;
        return meeting.status === "ENDED" && findStreams().length === 0;
      });
    },
  };
}
