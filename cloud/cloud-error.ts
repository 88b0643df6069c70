/** Every refusal with its status and its texts: people see them where the app has none of its own. */
const refusals = {
  bad_request: [400, "The request can't be read", "请求有误"],
  unauthorized: [401, "Please sign in again", "请重新登录"],
  not_found: [404, "There is no such thing", "未找到相关内容"],
  too_large: [413, "That is too large", "内容过大"],
  wrong_server: [421, "This server doesn't answer for that name", "请求了错误的服务器"],
  internal_error: [500, "Something went wrong. Please try again", "服务出错了, 请稍后重试"],
} as const satisfies Record<string, readonly [status: number, english: string, chinese: string]>;

export type RefusalCode = keyof typeof refusals;

/** Refuses a request. `details` stand beside the error in the reply. */
export class CloudError extends Error {
  override readonly name = "CloudError";
  readonly code: RefusalCode;
  readonly status: number;
  readonly details: Readonly<Record<string, unknown>>;

  constructor(code: RefusalCode, details: Readonly<Record<string, unknown>> = {}) {
    super(code);
    this.code = code;
    this.status = refusals[code][0];
    this.details = details;
  }

  /** The reply's body in the language that the request asks for. */
  toJson(acceptLanguage: string, requestId: string): Record<string, unknown> {
    const [status, english, chinese] = refusals[this.code];
    const message = /^zh\b/i.test(acceptLanguage) ? chinese : english;
    return {
      error: { code: this.code, message, retryable: status >= 500 },
      request_id: requestId,
      ...this.details,
    };
  }
}
