import { DEVELOPMENT_ROOT, PRODUCTION_ROOT } from "../palvixProtocol/serviceHostNames.shared.ts";

declare const process: { readonly env: { readonly NODE_ENV?: string } };

const root = process.env.NODE_ENV === "production" ? PRODUCTION_ROOT : DEVELOPMENT_ROOT;

/** The DSN, including the public key and project id. An empty string disables reporting. */
export const ERROR_REPORT_ENDPOINT: string = `https://4e1f7c0b92d84a6f8b3ad05c61e9f27d@errors.${root}/1`;

/** The URL scheme that pages use to send their reports to the main process. */
export const ERROR_REPORT_IPC_NAMESPACE = "zorbel-error-reports";
