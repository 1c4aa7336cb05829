import { useIsMutating, useMutation } from '@tanstack/react-query';
import { ImageUp } from 'lucide-react';
import { useRef, useState } from 'react';
import { productImageId } from '../../../shared/products/product-media.ts';
import { apiClient } from '../../api/api-client.ts';
import { Button } from '../../ui/button.tsx';
import { AlertLine, StatusLine } from '../../ui/notes.tsx';
import { ProductThumbnail } from './product-thumbnail.tsx';
import { useNoteUntilSaved } from './use-product-form.ts';

const MOST_BYTES = 2 * 1024 * 1024;
const MOST_IMAGES = 30;
const mutationKey = ['product-main-image'];

/** Whether a picture is on its way: until it has come, nothing can be saved. */
export function useIsUploading(): boolean {
  return useIsMutating({ mutationKey }) > 0;
}

interface ProductMainImageProps {
  images: string[];
  onChange: (images: string[]) => void;
}

/** The picture that stands in documents. It is kept here; pictures elsewhere are only named. */
export function ProductMainImage({ images, onChange }: ProductMainImageProps) {
  const chooser = useRef<HTMLInputElement>(null);
  const [note, setNote] = useNoteUntilSaved();
  const [lost, setLost] = useState('');
  const elsewhere = images.filter((address) => !productImageId(address));
  const [first = ''] = images;
  const main = productImageId(first) ? first : '';

  const upload = useMutation({
    mutationKey,
    async mutationFn(file: File) {
      if (file.size > MOST_BYTES) throw new Error('主图不能超过 2MB');
      if (!/\.(jpe?g|png)$/i.test(file.name)) throw new Error('请选择 JPG 或 PNG 图片');
      return apiClient.uploadProductImage(file);
    },
    onMutate: () => setNote(''),
    onSuccess({ url, width, height, bytes }) {
      onChange([url, ...elsewhere].slice(0, MOST_IMAGES));
      setNote(`已压缩为 ${width}×${height} · ${(bytes / 1000).toFixed(1)} KB，请保存产品。`);
    },
  });

  return (
    <div className="row">
      <ProductThumbnail address={main} size="large" onMissing={() => setLost(main)} />
      <div className="stack grow" data-gap="tight">
        <p>报价单主图</p>
        <p className="note">
          上传 1 张 JPG / PNG，最大 2MB。自动缩至长边不超过 800px，PDF 不加载外部图片地址。
        </p>
        <div className="row">
          <Button size="small" onClick={() => chooser.current?.click()}>
            <ImageUp />
            {main ? '更换主图' : '上传主图'}
          </Button>
          {main && (
            <Button
              size="small"
              kind="plain"
              onClick={() => {
                upload.reset();
                onChange(elsewhere);
                setNote('已移除主图，请保存产品。');
              }}
            >
              移除主图
            </Button>
          )}
        </div>
        {upload.isPending && <StatusLine busy>正在压缩主图…</StatusLine>}
        {upload.error && <AlertLine>{upload.error.message}</AlertLine>}
        {note && <StatusLine tone="good">{note}</StatusLine>}
        {main && main === lost && <AlertLine>主图已丢失或无法读取，请重新上传</AlertLine>}
      </div>
      <input
        ref={chooser}
        hidden
        type="file"
        aria-label="报价单主图"
        accept=".jpg,.jpeg,.png"
        onChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) upload.mutate(file);
          // The same file can be chosen again.
          target.value = '';
        }}
      />
    </div>
  );
}
