import {
  type DeliveryPlace,
  deliveryNames,
  deliveryPlaces,
} from '../../../shared/pricing/delivery-places.ts';
import { Field } from '../../ui/field.tsx';
import { Select } from '../../ui/select.tsx';

interface DeliveryPlaceSelectProps {
  value: DeliveryPlace;
  onChange: (place: DeliveryPlace) => void;
}

/** How far the seller brings the goods. */
export function DeliveryPlaceSelect({ value, onChange }: DeliveryPlaceSelectProps) {
  return (
    <Field label="送到哪里">
      <Select value={value} onChange={({ target }) => onChange(target.value as DeliveryPlace)}>
        {deliveryPlaces.map((place) => (
          <option key={place} value={place}>
            {deliveryNames[place]}
          </option>
        ))}
      </Select>
    </Field>
  );
}
