import { DomainError } from '../../../shared/domain-error.ts';
import { hasErrorCode } from '../../../tools/error-code.ts';
import { runJob } from '../../../tools/runtime/child-job.ts';
import { MAX_TEXT, recognizeProductImages } from './image-text.ts';
import type { PdfContent } from './pdf-worker.ts';

const PDF_LIMIT_MS = 60_000;

interface DocumentText {
  text: string;
  /** What the owner has to look out for. */
  warning: string;
}

const TO_BE_CHECKED = '模型抽取结果待核实，确认前不会写入产品库。';
const RECOGNIZED = '本地 OCR 后交给所选模型抽取，识别文字需人工核实。';

/** The text of a PDF or a picture. Pictures stay on this machine: what is handed on is what was read in them. */
export async function readProductDocument(
  bytes: Buffer,
  extension: string,
  ocrFolder: string,
): Promise<DocumentText> {
  if (extension !== '.pdf') {
    if (!imageMime(bytes)) {
      throw new DomainError('IMPORT_IMAGE_INVALID', 422, '图片格式无效，请使用 PNG、JPEG 或 WebP');
    }
    const text = await recognizeProductImages([bytes], ocrFolder);
    return { text, warning: `${TO_BE_CHECKED} ${RECOGNIZED}` };
  }
  if (!bytes.toString('latin1', 0, 5).startsWith('%PDF-')) throw pdfInvalid('不是有效的 PDF 文件');
  const { pages, text, pictures } = await readPdf(bytes).catch((error: unknown) => {
    if (hasErrorCode(error, 'ERR_MODULE_NOT_FOUND')) {
      const message = 'PDF 解析组件尚未就绪，请确认依赖安装完整后重试';
      throw new DomainError('IMPORT_PDF_ENGINE', 503, message);
    }
    throw pdfInvalid('PDF 无法读取，可能已损坏、加密或无法渲染，请另存后再导入');
  });
  if (pictures.length > 0) {
    return {
      text: await recognizeProductImages(pictures.map(Buffer.from), ocrFolder),
      warning: `扫描版 PDF 仅识别前 ${pictures.length} 页，结果待核实。 ${RECOGNIZED}`,
    };
  }
  const isCut = pages > 20 || text.length > MAX_TEXT;
  return {
    text: text.slice(0, MAX_TEXT),
    warning: isCut ? '仅抽取前 20 页、前 4 万字符；请核实并拆分其余资料。' : TO_BE_CHECKED,
  };
}

/** What a PDF says, or pictures of its first pages. */
function readPdf(bytes: Buffer): Promise<PdfContent> {
  return runJob(new URL('./pdf-worker.ts', import.meta.url), bytes, PDF_LIMIT_MS);
}

/** By the first bytes: the name of a picture often tells another format. */
export function imageMime(bytes: Buffer): string | undefined {
  const start = bytes.toString('latin1', 0, 12);
  if (start.startsWith('\x89PNG\r\n\x1a\n')) return 'image/png';
  if (start.startsWith('\xff\xd8\xff')) return 'image/jpeg';
  return /^RIFF.{4}WEBP$/s.test(start) ? 'image/webp' : undefined;
}

function pdfInvalid(message: string): DomainError {
  return new DomainError('IMPORT_PDF_INVALID', 422, message);
}
