// Made from the migrations by `npm run types`.
export type Json = string | number | boolean | null | { [key: string]: Json | undefined } | Json[]
export type Database = {
"public": {
Tables: {
"account_groups": {
Row: {
"distributor_id": string,
"id": string,
"name": string,
"parent_group_id": string | null
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"name": string,
"parent_group_id"?: string | null
}
Update: {
"distributor_id"?: string,
"id"?: string,
"name"?: string,
"parent_group_id"?: string | null
}
Relationships: [
{
foreignKeyName: "account_groups_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "account_groups_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "account_groups_parent_group_id_fkey"
columns: ["distributor_id","parent_group_id"]
isOneToOne: false
referencedRelation: "account_groups"
referencedColumns: ["distributor_id","id"]
}
]
},
"accounts": {
Row: {
"archived_at": string | null,
"archived_by": string | null,
"distributor_id": string,
"group_id": string | null,
"id": string,
"name": string,
"territory_id": string | null
}
ComputedFields: never
Insert: {
"archived_at"?: string | null,
"archived_by"?: string | null,
"distributor_id": string,
"group_id"?: string | null,
"id"?: string,
"name": string,
"territory_id"?: string | null
}
Update: {
"archived_at"?: string | null,
"archived_by"?: string | null,
"distributor_id"?: string,
"group_id"?: string | null,
"id"?: string,
"name"?: string,
"territory_id"?: string | null
}
Relationships: [
{
foreignKeyName: "accounts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "accounts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "accounts_group_id_fkey"
columns: ["distributor_id","group_id"]
isOneToOne: false
referencedRelation: "account_groups"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "accounts_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"distributors": {
Row: {
"id": string,
"name": string
}
ComputedFields: never
Insert: {
"id"?: string,
"name": string
}
Update: {
"id"?: string,
"name"?: string
}
Relationships: [
]
},
"profiles": {
Row: {
"dealer_id": string | null,
"distributor_id": string | null,
"email": string,
"emp_id": string | null,
"id": string,
"name": string | null,
"retired_at": string | null,
"role": string,
"territory_id": string | null
}
ComputedFields: never
Insert: {
"dealer_id"?: string | null,
"distributor_id"?: string | null,
"email": string,
"emp_id"?: string | null,
"id": string,
"name"?: string | null,
"retired_at"?: string | null,
"role": string,
"territory_id"?: string | null
}
Update: {
"dealer_id"?: string | null,
"distributor_id"?: string | null,
"email"?: string,
"emp_id"?: string | null,
"id"?: string,
"name"?: string | null,
"retired_at"?: string | null,
"role"?: string,
"territory_id"?: string | null
}
Relationships: [
{
foreignKeyName: "profiles_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "profiles_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "profiles_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_contacts": {
Row: {
"account_id": string,
"distributor_id": string,
"email": string | null,
"id": string,
"name": string | null,
"role_label": string,
"sort": number | null,
"updated_at": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"distributor_id": string,
"email"?: string | null,
"id"?: string,
"name"?: string | null,
"role_label": string,
"sort"?: number | null,
"updated_at"?: string | null
}
Update: {
"account_id"?: string,
"distributor_id"?: string,
"email"?: string | null,
"id"?: string,
"name"?: string | null,
"role_label"?: string,
"sort"?: number | null,
"updated_at"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_account_contacts_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_contacts_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_contacts_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_contacts_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_contacts_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_contacts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_contacts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_account_employees": {
Row: {
"account_id": string,
"account_number": string | null,
"active": boolean | null,
"address": string | null,
"city": string | null,
"created_at": string,
"distributor_id": string,
"dms_aliases": (string)[] | null,
"dob": string | null,
"email": string | null,
"employee_id": string | null,
"id": string,
"kind": string,
"name": string,
"phone": string | null,
"postal_code": string | null,
"retired_at": string | null,
"sort": number | null,
"source": string,
"state": string | null,
"updated_at": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"account_number"?: string | null,
"active"?: boolean | null,
"address"?: string | null,
"city"?: string | null,
"created_at"?: string,
"distributor_id": string,
"dms_aliases"?: (string)[] | null,
"dob"?: string | null,
"email"?: string | null,
"employee_id"?: string | null,
"id"?: string,
"kind": string,
"name": string,
"phone"?: string | null,
"postal_code"?: string | null,
"retired_at"?: string | null,
"sort"?: number | null,
"source"?: string,
"state"?: string | null,
"updated_at"?: string | null
}
Update: {
"account_id"?: string,
"account_number"?: string | null,
"active"?: boolean | null,
"address"?: string | null,
"city"?: string | null,
"created_at"?: string,
"distributor_id"?: string,
"dms_aliases"?: (string)[] | null,
"dob"?: string | null,
"email"?: string | null,
"employee_id"?: string | null,
"id"?: string,
"kind"?: string,
"name"?: string,
"phone"?: string | null,
"postal_code"?: string | null,
"retired_at"?: string | null,
"sort"?: number | null,
"source"?: string,
"state"?: string | null,
"updated_at"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_account_employees_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_employees_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_employees_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_employees_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_employees_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_employees_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_employees_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_account_equipment": {
Row: {
"account_id": string,
"account_name": string | null,
"agreement_id": string | null,
"cost": number | null,
"description": string | null,
"distributor_id": string,
"fittings_complete": boolean | null,
"fittings_missing": string | null,
"id": string,
"invoice_id": string | null,
"note": string | null,
"ownership": string,
"part_no": string,
"placed_on": string | null,
"product_id": string | null,
"removed_note": string | null,
"removed_on": string | null,
"return_id": string | null,
"returned_condition": string | null,
"serial_no": string | null,
"sold_on": string | null,
"sold_price": number | null,
"source": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"agreement_id"?: string | null,
"cost"?: number | null,
"description"?: string | null,
"distributor_id": string,
"fittings_complete"?: boolean | null,
"fittings_missing"?: string | null,
"id"?: string,
"invoice_id"?: string | null,
"note"?: string | null,
"ownership"?: string,
"part_no": string,
"placed_on"?: string | null,
"product_id"?: string | null,
"removed_note"?: string | null,
"removed_on"?: string | null,
"return_id"?: string | null,
"returned_condition"?: string | null,
"serial_no"?: string | null,
"sold_on"?: string | null,
"sold_price"?: number | null,
"source"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"agreement_id"?: string | null,
"cost"?: number | null,
"description"?: string | null,
"distributor_id"?: string,
"fittings_complete"?: boolean | null,
"fittings_missing"?: string | null,
"id"?: string,
"invoice_id"?: string | null,
"note"?: string | null,
"ownership"?: string,
"part_no"?: string,
"placed_on"?: string | null,
"product_id"?: string | null,
"removed_note"?: string | null,
"removed_on"?: string | null,
"return_id"?: string | null,
"returned_condition"?: string | null,
"serial_no"?: string | null,
"sold_on"?: string | null,
"sold_price"?: number | null,
"source"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_account_equipment_agreement_id_fkey"
columns: ["distributor_id","agreement_id"]
isOneToOne: false
referencedRelation: "rn_equipment_agreements"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_equipment_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_equipment_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_account_equipment_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_equipment_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_equipment_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_equipment_return_id_fkey"
columns: ["distributor_id","return_id"]
isOneToOne: false
referencedRelation: "rn_equipment_returns"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_equipment_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_products": {
Row: {
"account_id": string,
"active": boolean,
"additional_parts": number | null,
"advisor_incentive": number | null,
"alt_incentive": number | null,
"container_incentive": number | null,
"distributor_id": string,
"id": string,
"in_revenue": boolean,
"labor_price": number | null,
"labor_rate": number | null,
"labor_time": number | null,
"markup": number | null,
"par": number | null,
"part_no": string,
"product_id": string | null,
"qts_per_service": number | null,
"retail_price": number | null,
"service_label": string | null,
"shop_edits": Json | null,
"size_gallons": number | null,
"sort": number,
"source": string,
"tech_incentive": number | null,
"updated_at": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"active"?: boolean,
"additional_parts"?: number | null,
"advisor_incentive"?: number | null,
"alt_incentive"?: number | null,
"container_incentive"?: number | null,
"distributor_id": string,
"id"?: string,
"in_revenue"?: boolean,
"labor_price"?: number | null,
"labor_rate"?: number | null,
"labor_time"?: number | null,
"markup"?: number | null,
"par"?: number | null,
"part_no": string,
"product_id"?: string | null,
"qts_per_service"?: number | null,
"retail_price"?: number | null,
"service_label"?: string | null,
"shop_edits"?: Json | null,
"size_gallons"?: number | null,
"sort"?: number,
"source"?: string,
"tech_incentive"?: number | null,
"updated_at"?: string | null
}
Update: {
"account_id"?: string,
"active"?: boolean,
"additional_parts"?: number | null,
"advisor_incentive"?: number | null,
"alt_incentive"?: number | null,
"container_incentive"?: number | null,
"distributor_id"?: string,
"id"?: string,
"in_revenue"?: boolean,
"labor_price"?: number | null,
"labor_rate"?: number | null,
"labor_time"?: number | null,
"markup"?: number | null,
"par"?: number | null,
"part_no"?: string,
"product_id"?: string | null,
"qts_per_service"?: number | null,
"retail_price"?: number | null,
"service_label"?: string | null,
"shop_edits"?: Json | null,
"size_gallons"?: number | null,
"sort"?: number,
"source"?: string,
"tech_incentive"?: number | null,
"updated_at"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_account_products_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_requests": {
Row: {
"account_id": string | null,
"account_no": string | null,
"approved_at": string | null,
"approved_by": string | null,
"contacts": Json | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"id": string,
"name": string,
"note": string | null,
"raised_by": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"settings": Json | null,
"status": string,
"territory_id": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"account_no"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"contacts"?: Json | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"id"?: string,
"name": string,
"note"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"settings"?: Json | null,
"status"?: string,
"territory_id": string,
"updated_at"?: string
}
Update: {
"account_id"?: string | null,
"account_no"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"contacts"?: Json | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"name"?: string,
"note"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"settings"?: Json | null,
"status"?: string,
"territory_id"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_account_requests_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_requests_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_requests_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_requests_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_account_requests_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_settings": {
Row: {
"account_id": string,
"account_no": string | null,
"account_type_id": string | null,
"active": boolean | null,
"address": string | null,
"advisor_count": number | null,
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"call_anchor": string | null,
"call_dow": number | null,
"call_frequency_weeks": number | null,
"city": string | null,
"created_at": string | null,
"distributor_id": string,
"group_name": string | null,
"id": string,
"in_call_pool": boolean | null,
"internal_kind": string | null,
"is_delivery": boolean | null,
"labor_rate": number | null,
"manufacturer": string | null,
"markup": number | null,
"notes": string | null,
"oem_account_no": string | null,
"pay_method": string | null,
"phone": string | null,
"po_required": boolean | null,
"postal_code": string | null,
"price_list_id": string | null,
"spiff_mode": string | null,
"spiff_pay_advisor": string | null,
"spiff_pay_technician": string | null,
"state": string | null,
"technician_count": number | null,
"terms": string | null,
"updated_at": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"account_no"?: string | null,
"account_type_id"?: string | null,
"active"?: boolean | null,
"address"?: string | null,
"advisor_count"?: number | null,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"call_anchor"?: string | null,
"call_dow"?: number | null,
"call_frequency_weeks"?: number | null,
"city"?: string | null,
"created_at"?: string | null,
"distributor_id": string,
"group_name"?: string | null,
"id"?: string,
"in_call_pool"?: boolean | null,
"internal_kind"?: string | null,
"is_delivery"?: boolean | null,
"labor_rate"?: number | null,
"manufacturer"?: string | null,
"markup"?: number | null,
"notes"?: string | null,
"oem_account_no"?: string | null,
"pay_method"?: string | null,
"phone"?: string | null,
"po_required"?: boolean | null,
"postal_code"?: string | null,
"price_list_id"?: string | null,
"spiff_mode"?: string | null,
"spiff_pay_advisor"?: string | null,
"spiff_pay_technician"?: string | null,
"state"?: string | null,
"technician_count"?: number | null,
"terms"?: string | null,
"updated_at"?: string | null
}
Update: {
"account_id"?: string,
"account_no"?: string | null,
"account_type_id"?: string | null,
"active"?: boolean | null,
"address"?: string | null,
"advisor_count"?: number | null,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"call_anchor"?: string | null,
"call_dow"?: number | null,
"call_frequency_weeks"?: number | null,
"city"?: string | null,
"created_at"?: string | null,
"distributor_id"?: string,
"group_name"?: string | null,
"id"?: string,
"in_call_pool"?: boolean | null,
"internal_kind"?: string | null,
"is_delivery"?: boolean | null,
"labor_rate"?: number | null,
"manufacturer"?: string | null,
"markup"?: number | null,
"notes"?: string | null,
"oem_account_no"?: string | null,
"pay_method"?: string | null,
"phone"?: string | null,
"po_required"?: boolean | null,
"postal_code"?: string | null,
"price_list_id"?: string | null,
"spiff_mode"?: string | null,
"spiff_pay_advisor"?: string | null,
"spiff_pay_technician"?: string | null,
"state"?: string | null,
"technician_count"?: number | null,
"terms"?: string | null,
"updated_at"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_account_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_settings_account_type_id_fkey"
columns: ["distributor_id","account_type_id"]
isOneToOne: false
referencedRelation: "rn_account_types"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_account_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_account_settings_price_list_id_fkey"
columns: ["distributor_id","price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_spiff_columns": {
Row: {
"account_id": string,
"colour": string | null,
"created_at": string,
"distributor_id": string,
"id": string,
"kind": string,
"label": string | null,
"locked": boolean,
"ord": number,
"payout_type": string,
"product_id": string | null,
"rate": number,
"staff_group": string
}
ComputedFields: never
Insert: {
"account_id": string,
"colour"?: string | null,
"created_at"?: string,
"distributor_id": string,
"id"?: string,
"kind"?: string,
"label"?: string | null,
"locked"?: boolean,
"ord"?: number,
"payout_type"?: string,
"product_id"?: string | null,
"rate"?: number,
"staff_group": string
}
Update: {
"account_id"?: string,
"colour"?: string | null,
"created_at"?: string,
"distributor_id"?: string,
"id"?: string,
"kind"?: string,
"label"?: string | null,
"locked"?: boolean,
"ord"?: number,
"payout_type"?: string,
"product_id"?: string | null,
"rate"?: number,
"staff_group"?: string
}
Relationships: [
{
foreignKeyName: "rn_account_spiff_columns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_spiff_columns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_spiff_columns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_spiff_columns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_spiff_columns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_spiff_columns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_spiff_columns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_account_spiff_columns_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_account_tallies": {
Row: {
"account_id": string,
"distributor_id": string,
"id": string,
"is_ordered": boolean,
"kind": string,
"n": number,
"status": string
}
ComputedFields: never
Insert: {
"account_id": string,
"distributor_id": string,
"id"?: string,
"is_ordered": boolean,
"kind": string,
"n": number,
"status": string
}
Update: {
"account_id"?: string,
"distributor_id"?: string,
"id"?: string,
"is_ordered"?: boolean,
"kind"?: string,
"n"?: number,
"status"?: string
}
Relationships: [
{
foreignKeyName: "rn_account_tallies_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_tallies_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_tallies_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_tallies_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_tallies_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_tallies_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_tallies_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_account_types": {
Row: {
"distributor_id": string,
"id": string,
"name": string,
"sort": number
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"name": string,
"sort"?: number
}
Update: {
"distributor_id"?: string,
"id"?: string,
"name"?: string,
"sort"?: number
}
Relationships: [
{
foreignKeyName: "rn_account_types_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_types_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_calendar_events": {
Row: {
"created_by": string | null,
"created_by_name": string | null,
"distributor_id": string,
"from_date": string,
"id": string,
"note": string | null,
"repeat": string | null,
"repeat_until": string | null,
"territory_ids": (string)[] | null,
"title": string,
"to_date": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"created_by"?: string | null,
"created_by_name"?: string | null,
"distributor_id": string,
"from_date": string,
"id"?: string,
"note"?: string | null,
"repeat"?: string | null,
"repeat_until"?: string | null,
"territory_ids"?: (string)[] | null,
"title": string,
"to_date": string,
"updated_at"?: string
}
Update: {
"created_by"?: string | null,
"created_by_name"?: string | null,
"distributor_id"?: string,
"from_date"?: string,
"id"?: string,
"note"?: string | null,
"repeat"?: string | null,
"repeat_until"?: string | null,
"territory_ids"?: (string)[] | null,
"title"?: string,
"to_date"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_calendar_events_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_calendar_events_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_calendar_notes": {
Row: {
"body": string,
"created_at": string,
"created_by": string | null,
"created_by_name": string | null,
"day": string,
"distributor_id": string,
"id": string,
"territory_id": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"body": string,
"created_at"?: string,
"created_by"?: string | null,
"created_by_name"?: string | null,
"day": string,
"distributor_id": string,
"id"?: string,
"territory_id": string,
"updated_at"?: string
}
Update: {
"body"?: string,
"created_at"?: string,
"created_by"?: string | null,
"created_by_name"?: string | null,
"day"?: string,
"distributor_id"?: string,
"id"?: string,
"territory_id"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_calendar_notes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_calendar_notes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_calendar_notes_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_distributor_settings": {
Row: {
"address": string | null,
"allow_negative_stock": boolean | null,
"city": string | null,
"default_markup": number | null,
"distributor_id": string,
"document_prefix": string | null,
"drivers_see_prices": boolean | null,
"equipment_price_list_id": string | null,
"fiscal_year_start": string | null,
"id": string,
"invoice_template": string | null,
"last_document": number,
"legal_name": string | null,
"load_posts_on_verify": boolean | null,
"logo_data": string | null,
"oem_case_high": number | null,
"oem_case_low": number | null,
"periods_began_on": string | null,
"phone": string | null,
"postal_code": string | null,
"promo_budget_pct": number | null,
"promo_budget_show": boolean | null,
"proving_mode": boolean,
"quota_additional_rate": number | null,
"quota_annual_rate": number | null,
"quota_oem_q_rate": number | null,
"quota_oem_reward": string | null,
"quota_q_bonus_rate": number | null,
"quota_q_weights": (number)[] | null,
"rep_po_after_close": boolean | null,
"reps_pull_own_loads": boolean | null,
"salesperson_from": string | null,
"short_van_allowance": number | null,
"signatory_name": string | null,
"signatory_title": string | null,
"special_order_turn_down": string | null,
"spiff_approval": boolean | null,
"state": string | null,
"supplier_no": string | null,
"timezone": string | null,
"updated_at": string | null,
"warehouse_email": string | null,
"week_ends_on": number | null
}
ComputedFields: never
Insert: {
"address"?: string | null,
"allow_negative_stock"?: boolean | null,
"city"?: string | null,
"default_markup"?: number | null,
"distributor_id": string,
"document_prefix"?: string | null,
"drivers_see_prices"?: boolean | null,
"equipment_price_list_id"?: string | null,
"fiscal_year_start"?: string | null,
"id"?: string,
"invoice_template"?: string | null,
"last_document"?: number,
"legal_name"?: string | null,
"load_posts_on_verify"?: boolean | null,
"logo_data"?: string | null,
"oem_case_high"?: number | null,
"oem_case_low"?: number | null,
"periods_began_on"?: string | null,
"phone"?: string | null,
"postal_code"?: string | null,
"promo_budget_pct"?: number | null,
"promo_budget_show"?: boolean | null,
"proving_mode"?: boolean,
"quota_additional_rate"?: number | null,
"quota_annual_rate"?: number | null,
"quota_oem_q_rate"?: number | null,
"quota_oem_reward"?: string | null,
"quota_q_bonus_rate"?: number | null,
"quota_q_weights"?: (number)[] | null,
"rep_po_after_close"?: boolean | null,
"reps_pull_own_loads"?: boolean | null,
"salesperson_from"?: string | null,
"short_van_allowance"?: number | null,
"signatory_name"?: string | null,
"signatory_title"?: string | null,
"special_order_turn_down"?: string | null,
"spiff_approval"?: boolean | null,
"state"?: string | null,
"supplier_no"?: string | null,
"timezone"?: string | null,
"updated_at"?: string | null,
"warehouse_email"?: string | null,
"week_ends_on"?: number | null
}
Update: {
"address"?: string | null,
"allow_negative_stock"?: boolean | null,
"city"?: string | null,
"default_markup"?: number | null,
"distributor_id"?: string,
"document_prefix"?: string | null,
"drivers_see_prices"?: boolean | null,
"equipment_price_list_id"?: string | null,
"fiscal_year_start"?: string | null,
"id"?: string,
"invoice_template"?: string | null,
"last_document"?: number,
"legal_name"?: string | null,
"load_posts_on_verify"?: boolean | null,
"logo_data"?: string | null,
"oem_case_high"?: number | null,
"oem_case_low"?: number | null,
"periods_began_on"?: string | null,
"phone"?: string | null,
"postal_code"?: string | null,
"promo_budget_pct"?: number | null,
"promo_budget_show"?: boolean | null,
"proving_mode"?: boolean,
"quota_additional_rate"?: number | null,
"quota_annual_rate"?: number | null,
"quota_oem_q_rate"?: number | null,
"quota_oem_reward"?: string | null,
"quota_q_bonus_rate"?: number | null,
"quota_q_weights"?: (number)[] | null,
"rep_po_after_close"?: boolean | null,
"reps_pull_own_loads"?: boolean | null,
"salesperson_from"?: string | null,
"short_van_allowance"?: number | null,
"signatory_name"?: string | null,
"signatory_title"?: string | null,
"special_order_turn_down"?: string | null,
"spiff_approval"?: boolean | null,
"state"?: string | null,
"supplier_no"?: string | null,
"timezone"?: string | null,
"updated_at"?: string | null,
"warehouse_email"?: string | null,
"week_ends_on"?: number | null
}
Relationships: [
{
foreignKeyName: "rn_distributor_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: true
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_distributor_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: true
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_distributor_settings_equipment_price_list_id_fkey"
columns: ["distributor_id","equipment_price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_equipment_agreements": {
Row: {
"account_id": string,
"account_name": string | null,
"agreement_date": string,
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"customer_no": string | null,
"distributor_id": string,
"id": string,
"jurisdiction": string,
"printed_at": string | null,
"sheet_date": string,
"signature": string | null,
"signature_cleared_at": string | null,
"signature_cleared_by": string | null,
"signature_clears": number,
"signed_at": string | null,
"signed_name": string | null,
"signed_on_paper": boolean,
"signed_title": string | null,
"status": string,
"terms_body": string,
"terms_id": string | null,
"terms_title": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"agreement_date": string,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"customer_no"?: string | null,
"distributor_id": string,
"id"?: string,
"jurisdiction": string,
"printed_at"?: string | null,
"sheet_date": string,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_name"?: string | null,
"signed_on_paper"?: boolean,
"signed_title"?: string | null,
"status"?: string,
"terms_body": string,
"terms_id"?: string | null,
"terms_title": string,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"agreement_date"?: string,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"customer_no"?: string | null,
"distributor_id"?: string,
"id"?: string,
"jurisdiction"?: string,
"printed_at"?: string | null,
"sheet_date"?: string,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_name"?: string | null,
"signed_on_paper"?: boolean,
"signed_title"?: string | null,
"status"?: string,
"terms_body"?: string,
"terms_id"?: string | null,
"terms_title"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_equipment_agreements_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_equipment_agreements_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_equipment_agreements_terms_id_fkey"
columns: ["distributor_id","terms_id"]
isOneToOne: false
referencedRelation: "rn_equipment_terms"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_equipment_returns": {
Row: {
"account_id": string,
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"collected_by": string | null,
"created_by": string | null,
"customer_no": string | null,
"distributor_id": string,
"id": string,
"printed_at": string | null,
"return_date": string,
"signature": string | null,
"signature_cleared_at": string | null,
"signature_cleared_by": string | null,
"signature_clears": number,
"signed_at": string | null,
"signed_name": string | null,
"signed_on_paper": boolean,
"signed_title": string | null,
"status": string,
"undone": NonNullable<Json>,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"collected_by"?: string | null,
"created_by"?: string | null,
"customer_no"?: string | null,
"distributor_id": string,
"id"?: string,
"printed_at"?: string | null,
"return_date": string,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_name"?: string | null,
"signed_on_paper"?: boolean,
"signed_title"?: string | null,
"status"?: string,
"undone"?: NonNullable<Json>,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"collected_by"?: string | null,
"created_by"?: string | null,
"customer_no"?: string | null,
"distributor_id"?: string,
"id"?: string,
"printed_at"?: string | null,
"return_date"?: string,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_name"?: string | null,
"signed_on_paper"?: boolean,
"signed_title"?: string | null,
"status"?: string,
"undone"?: NonNullable<Json>,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_equipment_returns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_equipment_returns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_equipment_terms": {
Row: {
"active": boolean,
"body": string,
"code": string | null,
"distributor_id": string,
"id": string,
"jurisdiction": string,
"title": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"active"?: boolean,
"body": string,
"code"?: string | null,
"distributor_id": string,
"id"?: string,
"jurisdiction": string,
"title": string,
"updated_at"?: string
}
Update: {
"active"?: boolean,
"body"?: string,
"code"?: string | null,
"distributor_id"?: string,
"id"?: string,
"jurisdiction"?: string,
"title"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_equipment_terms_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_equipment_terms_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_history_loads": {
Row: {
"distributor_id": string,
"loaded_at": string,
"version": number
}
ComputedFields: never
Insert: {
"distributor_id": string,
"loaded_at": string,
"version": number
}
Update: {
"distributor_id"?: string,
"loaded_at"?: string,
"version"?: number
}
Relationships: [
{
foreignKeyName: "rn_history_loads_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: true
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_history_loads_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: true
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_history_months": {
Row: {
"account_id": string | null,
"cost": number | null,
"cost_incentive": number | null,
"dealer_group": string | null,
"dealer_name": string,
"distributor_id": string,
"id": number,
"manufacturer": string | null,
"month": number,
"segment": string | null,
"territory_code": string | null,
"territory_id": string | null,
"units": number | null,
"visits": number | null,
"year": number
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"cost"?: number | null,
"cost_incentive"?: number | null,
"dealer_group"?: string | null,
"dealer_name": string,
"distributor_id": string,
"id"?: never,
"manufacturer"?: string | null,
"month": number,
"segment"?: string | null,
"territory_code"?: string | null,
"territory_id"?: string | null,
"units"?: number | null,
"visits"?: number | null,
"year": number
}
Update: {
"account_id"?: string | null,
"cost"?: number | null,
"cost_incentive"?: number | null,
"dealer_group"?: string | null,
"dealer_name"?: string,
"distributor_id"?: string,
"id"?: never,
"manufacturer"?: string | null,
"month"?: number,
"segment"?: string | null,
"territory_code"?: string | null,
"territory_id"?: string | null,
"units"?: number | null,
"visits"?: number | null,
"year"?: number
}
Relationships: [
{
foreignKeyName: "rn_history_months_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_months_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_months_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_history_months_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_history_months_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_history_price_adjust": {
Row: {
"adjusted_at": string,
"adjusted_by": string,
"cost": number | null,
"dealer_name": string,
"distributor_id": string,
"id": string,
"labor_hours": number | null,
"labor_rate": number | null,
"markup": number | null,
"note": string | null,
"parts": number | null,
"product_code": string | null,
"service_price": number,
"territory_code": string | null,
"year": number
}
ComputedFields: never
Insert: {
"adjusted_at": string,
"adjusted_by": string,
"cost"?: number | null,
"dealer_name": string,
"distributor_id": string,
"id"?: string,
"labor_hours"?: number | null,
"labor_rate"?: number | null,
"markup"?: number | null,
"note"?: string | null,
"parts"?: number | null,
"product_code"?: string | null,
"service_price": number,
"territory_code"?: string | null,
"year": number
}
Update: {
"adjusted_at"?: string,
"adjusted_by"?: string,
"cost"?: number | null,
"dealer_name"?: string,
"distributor_id"?: string,
"id"?: string,
"labor_hours"?: number | null,
"labor_rate"?: number | null,
"markup"?: number | null,
"note"?: string | null,
"parts"?: number | null,
"product_code"?: string | null,
"service_price"?: number,
"territory_code"?: string | null,
"year"?: number
}
Relationships: [
{
foreignKeyName: "rn_history_price_adjust_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_history_price_adjust_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_history_products": {
Row: {
"account_id": string | null,
"dealer_name": string,
"distributor_id": string,
"id": number,
"monthly": (number)[] | null,
"price": number | null,
"product_code": string | null,
"product_name": string | null,
"territory_code": string | null,
"territory_id": string | null,
"total": number | null,
"unit_cost": number | null,
"units": number | null,
"year": number
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"dealer_name": string,
"distributor_id": string,
"id"?: never,
"monthly"?: (number)[] | null,
"price"?: number | null,
"product_code"?: string | null,
"product_name"?: string | null,
"territory_code"?: string | null,
"territory_id"?: string | null,
"total"?: number | null,
"unit_cost"?: number | null,
"units"?: number | null,
"year": number
}
Update: {
"account_id"?: string | null,
"dealer_name"?: string,
"distributor_id"?: string,
"id"?: never,
"monthly"?: (number)[] | null,
"price"?: number | null,
"product_code"?: string | null,
"product_name"?: string | null,
"territory_code"?: string | null,
"territory_id"?: string | null,
"total"?: number | null,
"unit_cost"?: number | null,
"units"?: number | null,
"year"?: number
}
Relationships: [
{
foreignKeyName: "rn_history_products_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_products_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_history_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_history_products_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_history_visits": {
Row: {
"account_id": string | null,
"cost": number | null,
"cost_incentive": number | null,
"dealer_name": string,
"distributor_id": string,
"id": number,
"territory_code": string | null,
"territory_id": string | null,
"units": number | null,
"visit_date": string
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"cost"?: number | null,
"cost_incentive"?: number | null,
"dealer_name": string,
"distributor_id": string,
"id"?: never,
"territory_code"?: string | null,
"territory_id"?: string | null,
"units"?: number | null,
"visit_date": string
}
Update: {
"account_id"?: string | null,
"cost"?: number | null,
"cost_incentive"?: number | null,
"dealer_name"?: string,
"distributor_id"?: string,
"id"?: never,
"territory_code"?: string | null,
"territory_id"?: string | null,
"units"?: number | null,
"visit_date"?: string
}
Relationships: [
{
foreignKeyName: "rn_history_visits_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_visits_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_history_visits_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_history_visits_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_history_visits_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_invoice_lines": {
Row: {
"account_id": string | null,
"amount": number | null,
"description": string | null,
"distributor_id": string,
"id": string,
"incentive_amount": number | null,
"invoice_id": string,
"net_amount": number | null,
"note": string | null,
"oem": boolean,
"part_no": string,
"product_id": string | null,
"qty": number,
"qty_asked": number | null,
"qty_back": number | null,
"serials": (string)[] | null,
"short_note": string | null,
"sort": number,
"unit": string,
"unit_incentive": number | null,
"unit_price": number | null,
"visit_line_id": string | null
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"amount"?: never,
"description"?: string | null,
"distributor_id": string,
"id"?: string,
"incentive_amount"?: never,
"invoice_id": string,
"net_amount"?: never,
"note"?: string | null,
"oem"?: boolean,
"part_no": string,
"product_id"?: string | null,
"qty": number,
"qty_asked"?: number | null,
"qty_back"?: number | null,
"serials"?: (string)[] | null,
"short_note"?: string | null,
"sort"?: number,
"unit"?: string,
"unit_incentive"?: number | null,
"unit_price"?: number | null,
"visit_line_id"?: string | null
}
Update: {
"account_id"?: string | null,
"amount"?: never,
"description"?: string | null,
"distributor_id"?: string,
"id"?: string,
"incentive_amount"?: never,
"invoice_id"?: string,
"net_amount"?: never,
"note"?: string | null,
"oem"?: boolean,
"part_no"?: string,
"product_id"?: string | null,
"qty"?: number,
"qty_asked"?: number | null,
"qty_back"?: number | null,
"serials"?: (string)[] | null,
"short_note"?: string | null,
"sort"?: number,
"unit"?: string,
"unit_incentive"?: number | null,
"unit_price"?: number | null,
"visit_line_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_invoice_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_lines_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_invoice_totals": {
Row: {
"account_id": string,
"amount": number | null,
"distributor_id": string,
"incentive_amount": number | null,
"invoice_id": string,
"lines": number,
"net_amount": number | null,
"qty": number | null,
"unpriced": number,
"week_ending": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"amount"?: number | null,
"distributor_id": string,
"incentive_amount"?: number | null,
"invoice_id": string,
"lines"?: number,
"net_amount"?: number | null,
"qty"?: number | null,
"unpriced"?: number,
"week_ending"?: string | null
}
Update: {
"account_id"?: string,
"amount"?: number | null,
"distributor_id"?: string,
"incentive_amount"?: number | null,
"invoice_id"?: string,
"lines"?: number,
"net_amount"?: number | null,
"qty"?: number | null,
"unpriced"?: number,
"week_ending"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_invoice_totals_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_totals_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_invoice_totals_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: true
referencedRelation: "rn_invoice_summary"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_totals_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: true
referencedRelation: "rn_invoices"
referencedColumns: ["id"]
}
]
},
"rn_invoices": {
Row: {
"account_id": string,
"again": boolean,
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"billed_twice": boolean,
"claim_week": string | null,
"created_at": string,
"customer_no": string | null,
"customer_po": string | null,
"delivered_at": string | null,
"delivered_by": string | null,
"distributor_id": string,
"doc_date": string,
"document_no": string | null,
"id": string,
"ink_id": string | null,
"is_test": boolean,
"kind": string,
"notes": string | null,
"off_week": string | null,
"ordered_at": string | null,
"paid_by": string | null,
"printed_at": string | null,
"product_kind": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"pulled_lines": Json | null,
"raised_by": string | null,
"received_by": string | null,
"rides_on": string | null,
"salesperson": string | null,
"sent_at": string | null,
"ship_to_address": string | null,
"ship_to_city": string | null,
"ship_to_name": string | null,
"ship_to_postal_code": string | null,
"ship_to_ref": string | null,
"ship_to_state": string | null,
"signature": string | null,
"signature_cleared_at": string | null,
"signature_cleared_by": string | null,
"signature_clears": number,
"signed_at": string | null,
"signed_on_paper": boolean,
"signed_pay_method": string | null,
"spiff_paid_outside_at": string | null,
"status": string,
"tax_amount": number | null,
"territory_id": string | null,
"unread_by": string | null,
"visit_id": string | null,
"voided_at": string | null,
"warehouse_confirmed_at": string | null,
"week_ending": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"again"?: boolean,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"billed_twice"?: boolean,
"claim_week"?: string | null,
"created_at"?: string,
"customer_no"?: string | null,
"customer_po"?: string | null,
"delivered_at"?: string | null,
"delivered_by"?: string | null,
"distributor_id": string,
"doc_date"?: string,
"document_no"?: string | null,
"id"?: string,
"ink_id"?: string | null,
"is_test"?: boolean,
"kind": string,
"notes"?: string | null,
"off_week"?: string | null,
"ordered_at"?: string | null,
"paid_by"?: string | null,
"printed_at"?: string | null,
"product_kind"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"pulled_lines"?: Json | null,
"raised_by"?: string | null,
"received_by"?: string | null,
"rides_on"?: string | null,
"salesperson"?: string | null,
"sent_at"?: string | null,
"ship_to_address"?: string | null,
"ship_to_city"?: string | null,
"ship_to_name"?: string | null,
"ship_to_postal_code"?: string | null,
"ship_to_ref"?: string | null,
"ship_to_state"?: string | null,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_on_paper"?: boolean,
"signed_pay_method"?: string | null,
"spiff_paid_outside_at"?: string | null,
"status"?: string,
"tax_amount"?: number | null,
"territory_id"?: string | null,
"unread_by"?: string | null,
"visit_id"?: string | null,
"voided_at"?: string | null,
"warehouse_confirmed_at"?: string | null,
"week_ending"?: string | null
}
Update: {
"account_id"?: string,
"again"?: boolean,
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"billed_twice"?: boolean,
"claim_week"?: string | null,
"created_at"?: string,
"customer_no"?: string | null,
"customer_po"?: string | null,
"delivered_at"?: string | null,
"delivered_by"?: string | null,
"distributor_id"?: string,
"doc_date"?: string,
"document_no"?: string | null,
"id"?: string,
"ink_id"?: string | null,
"is_test"?: boolean,
"kind"?: string,
"notes"?: string | null,
"off_week"?: string | null,
"ordered_at"?: string | null,
"paid_by"?: string | null,
"printed_at"?: string | null,
"product_kind"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"pulled_lines"?: Json | null,
"raised_by"?: string | null,
"received_by"?: string | null,
"rides_on"?: string | null,
"salesperson"?: string | null,
"sent_at"?: string | null,
"ship_to_address"?: string | null,
"ship_to_city"?: string | null,
"ship_to_name"?: string | null,
"ship_to_postal_code"?: string | null,
"ship_to_ref"?: string | null,
"ship_to_state"?: string | null,
"signature"?: string | null,
"signature_cleared_at"?: string | null,
"signature_cleared_by"?: string | null,
"signature_clears"?: number,
"signed_at"?: string | null,
"signed_on_paper"?: boolean,
"signed_pay_method"?: string | null,
"spiff_paid_outside_at"?: string | null,
"status"?: string,
"tax_amount"?: number | null,
"territory_id"?: string | null,
"unread_by"?: string | null,
"visit_id"?: string | null,
"voided_at"?: string | null,
"warehouse_confirmed_at"?: string | null,
"week_ending"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_invoices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_invoices_rides_on_fkey"
columns: ["distributor_id","rides_on"]
isOneToOne: false
referencedRelation: "rn_stock_docs"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_invoices_visit_id_fkey"
columns: ["distributor_id","visit_id"]
isOneToOne: false
referencedRelation: "rn_visits"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_line_prices": {
Row: {
"account_id": string,
"account_labor_rate": number | null,
"account_markup": number | null,
"additional_parts": number | null,
"advisor_incentive": number | null,
"alt_incentive": number | null,
"container_incentive": number | null,
"distributor_id": string,
"effective_from": string,
"labor_price": number | null,
"labor_rate": number | null,
"labor_time": number | null,
"markup": number | null,
"part_no": string,
"price_list_id": string | null,
"product_id": string | null,
"qts_per_service": number | null,
"retail_price": number | null,
"size_gallons": number | null,
"tech_incentive": number | null,
"written_on": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_labor_rate"?: number | null,
"account_markup"?: number | null,
"additional_parts"?: number | null,
"advisor_incentive"?: number | null,
"alt_incentive"?: number | null,
"container_incentive"?: number | null,
"distributor_id": string,
"effective_from": string,
"labor_price"?: number | null,
"labor_rate"?: number | null,
"labor_time"?: number | null,
"markup"?: number | null,
"part_no": string,
"price_list_id"?: string | null,
"product_id"?: string | null,
"qts_per_service"?: number | null,
"retail_price"?: number | null,
"size_gallons"?: number | null,
"tech_incentive"?: number | null,
"written_on": string
}
Update: {
"account_id"?: string,
"account_labor_rate"?: number | null,
"account_markup"?: number | null,
"additional_parts"?: number | null,
"advisor_incentive"?: number | null,
"alt_incentive"?: number | null,
"container_incentive"?: number | null,
"distributor_id"?: string,
"effective_from"?: string,
"labor_price"?: number | null,
"labor_rate"?: number | null,
"labor_time"?: number | null,
"markup"?: number | null,
"part_no"?: string,
"price_list_id"?: string | null,
"product_id"?: string | null,
"qts_per_service"?: number | null,
"retail_price"?: number | null,
"size_gallons"?: number | null,
"tech_incentive"?: number | null,
"written_on"?: string
}
Relationships: [
{
foreignKeyName: "rn_line_prices_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_line_prices_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_line_prices_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_line_prices_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_line_prices_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_line_prices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_line_prices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_login_requests": {
Row: {
"account_id": string,
"account_name": string | null,
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"email": string,
"id": string,
"login_user_id": string | null,
"name": string | null,
"note": string | null,
"raised_by": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"role": string,
"status": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"email": string,
"id"?: string,
"login_user_id"?: string | null,
"name"?: string | null,
"note"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"role": string,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"email"?: string,
"id"?: string,
"login_user_id"?: string | null,
"name"?: string | null,
"note"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"role"?: string,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_login_requests_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_login_requests_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_login_requests_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_login_requests_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_login_requests_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_login_requests_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_login_requests_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_payments": {
Row: {
"account_id": string,
"amount": number,
"created_at": string,
"distributor_id": string,
"id": string,
"invoice_id": string | null,
"method": string,
"moved_from": string | null,
"notes": string | null,
"received_by": string | null,
"received_on": string,
"reference": string | null,
"returns": string | null,
"territory_id": string | null,
"week_ending": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"amount": number,
"created_at"?: string,
"distributor_id": string,
"id"?: string,
"invoice_id"?: string | null,
"method": string,
"moved_from"?: string | null,
"notes"?: string | null,
"received_by"?: string | null,
"received_on": string,
"reference"?: string | null,
"returns"?: string | null,
"territory_id"?: string | null,
"week_ending"?: string | null
}
Update: {
"account_id"?: string,
"amount"?: number,
"created_at"?: string,
"distributor_id"?: string,
"id"?: string,
"invoice_id"?: string | null,
"method"?: string,
"moved_from"?: string | null,
"notes"?: string | null,
"received_by"?: string | null,
"received_on"?: string,
"reference"?: string | null,
"returns"?: string | null,
"territory_id"?: string | null,
"week_ending"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_payout_copies": {
Row: {
"copied_at": string,
"copied_by": string | null,
"distributor_id": string,
"id": string,
"payouts": Json | null,
"territory_id": string | null,
"week_ending": string
}
ComputedFields: never
Insert: {
"copied_at"?: string,
"copied_by"?: string | null,
"distributor_id": string,
"id"?: string,
"payouts"?: Json | null,
"territory_id"?: string | null,
"week_ending": string
}
Update: {
"copied_at"?: string,
"copied_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"payouts"?: Json | null,
"territory_id"?: string | null,
"week_ending"?: string
}
Relationships: [
{
foreignKeyName: "rn_payout_copies_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payout_copies_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_payout_copies_distributor_id_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_planned_calls": {
Row: {
"account_id": string,
"created_by": string | null,
"distributor_id": string,
"id": string,
"pinned": boolean,
"planned_on": string,
"rule_date": string | null,
"sort": number,
"status": string,
"territory_id": string,
"updated_at": string | null,
"visit_id": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"created_by"?: string | null,
"distributor_id": string,
"id"?: string,
"pinned"?: boolean,
"planned_on": string,
"rule_date"?: string | null,
"sort"?: number,
"status"?: string,
"territory_id": string,
"updated_at"?: string | null,
"visit_id"?: string | null
}
Update: {
"account_id"?: string,
"created_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"pinned"?: boolean,
"planned_on"?: string,
"rule_date"?: string | null,
"sort"?: number,
"status"?: string,
"territory_id"?: string,
"updated_at"?: string | null,
"visit_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_planned_calls_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_planned_calls_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_planned_calls_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_planned_calls_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_planned_calls_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_planned_calls_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_planned_calls_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_planned_calls_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_planned_calls_visit_id_fkey"
columns: ["distributor_id","visit_id"]
isOneToOne: false
referencedRelation: "rn_visits"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_price_list_items": {
Row: {
"advisor_spiff": number | null,
"distributor_id": string,
"effective_from": string,
"id": string,
"incentive": number | null,
"price": number | null,
"price_list_id": string,
"price_source": string | null,
"product_id": string,
"tech_spiff": number | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"advisor_spiff"?: number | null,
"distributor_id": string,
"effective_from": string,
"id"?: string,
"incentive"?: number | null,
"price"?: number | null,
"price_list_id": string,
"price_source"?: string | null,
"product_id": string,
"tech_spiff"?: number | null,
"updated_at"?: string
}
Update: {
"advisor_spiff"?: number | null,
"distributor_id"?: string,
"effective_from"?: string,
"id"?: string,
"incentive"?: number | null,
"price"?: number | null,
"price_list_id"?: string,
"price_source"?: string | null,
"product_id"?: string,
"tech_spiff"?: number | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_price_list_items_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_price_list_items_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_price_list_items_price_list_id_fkey"
columns: ["price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_price_list_items_product_id_fkey"
columns: ["product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["id"]
}
]
},
"rn_price_lists": {
Row: {
"distributor_id": string,
"id": string,
"imported_at": string | null,
"name": string,
"oem": boolean,
"source_sheet": string | null
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"imported_at"?: string | null,
"name": string,
"oem"?: boolean,
"source_sheet"?: string | null
}
Update: {
"distributor_id"?: string,
"id"?: string,
"imported_at"?: string | null,
"name"?: string,
"oem"?: boolean,
"source_sheet"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_price_lists_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_price_lists_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_product_components": {
Row: {
"component_part_no": string,
"distributor_id": string,
"id": string,
"parent_id": string,
"position": number,
"qty": number,
"resolved_id": string | null
}
ComputedFields: never
Insert: {
"component_part_no": string,
"distributor_id": string,
"id"?: string,
"parent_id": string,
"position": number,
"qty"?: number,
"resolved_id"?: string | null
}
Update: {
"component_part_no"?: string,
"distributor_id"?: string,
"id"?: string,
"parent_id"?: string,
"position"?: number,
"qty"?: number,
"resolved_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_product_components_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_product_components_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_product_components_parent_id_fkey"
columns: ["parent_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_product_components_resolved_id_fkey"
columns: ["distributor_id","resolved_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_products": {
Row: {
"bill_no": string | null,
"case_qty": number | null,
"category": string | null,
"contains_raw": string | null,
"description": string | null,
"distributor_id": string,
"id": string,
"is_kit": boolean,
"kind": string,
"oem": string | null,
"part_no": string,
"part_short": string | null,
"report_as": string | null,
"size": string | null,
"size_oz": number | null,
"special_order": boolean,
"treat_gallons": number | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"bill_no"?: string | null,
"case_qty"?: number | null,
"category"?: string | null,
"contains_raw"?: string | null,
"description"?: string | null,
"distributor_id": string,
"id"?: string,
"is_kit"?: boolean,
"kind"?: string,
"oem"?: string | null,
"part_no": string,
"part_short"?: string | null,
"report_as"?: string | null,
"size"?: string | null,
"size_oz"?: number | null,
"special_order"?: boolean,
"treat_gallons"?: number | null,
"updated_at"?: string
}
Update: {
"bill_no"?: string | null,
"case_qty"?: number | null,
"category"?: string | null,
"contains_raw"?: string | null,
"description"?: string | null,
"distributor_id"?: string,
"id"?: string,
"is_kit"?: boolean,
"kind"?: string,
"oem"?: string | null,
"part_no"?: string,
"part_short"?: string | null,
"report_as"?: string | null,
"size"?: string | null,
"size_oz"?: number | null,
"special_order"?: boolean,
"treat_gallons"?: number | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_products_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_report_groups": {
Row: {
"created_by": string | null,
"distributor_id": string,
"id": string,
"members": (string)[],
"name": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"created_by"?: string | null,
"distributor_id": string,
"id"?: string,
"members": (string)[],
"name": string,
"updated_at"?: string
}
Update: {
"created_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"members"?: (string)[],
"name"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_report_groups_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_report_groups_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_role_capabilities": {
Row: {
"capability": string,
"distributor_id": string,
"id": string,
"role": string
}
ComputedFields: never
Insert: {
"capability": string,
"distributor_id": string,
"id"?: string,
"role": string
}
Update: {
"capability"?: string,
"distributor_id"?: string,
"id"?: string,
"role"?: string
}
Relationships: [
{
foreignKeyName: "rn_role_capabilities_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_role_capabilities_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_sales_plans": {
Row: {
"additional_bonus_rate": number | null,
"annual_bonus_rate": number | null,
"bonus_quota": number | null,
"distributor_id": string,
"first_week_ending": string,
"fiscal_year": number,
"id": string,
"oem_q_bonus_rate": number | null,
"oem_quota": number | null,
"oem_year_reward": string | null,
"q_bonus_rate": number | null,
"q_weights": (number)[] | null,
"quota": number | null,
"territory_id": string,
"weeks": number
}
ComputedFields: never
Insert: {
"additional_bonus_rate"?: number | null,
"annual_bonus_rate"?: number | null,
"bonus_quota"?: number | null,
"distributor_id": string,
"first_week_ending": string,
"fiscal_year": number,
"id"?: string,
"oem_q_bonus_rate"?: number | null,
"oem_quota"?: number | null,
"oem_year_reward"?: string | null,
"q_bonus_rate"?: number | null,
"q_weights"?: (number)[] | null,
"quota"?: number | null,
"territory_id": string,
"weeks"?: number
}
Update: {
"additional_bonus_rate"?: number | null,
"annual_bonus_rate"?: number | null,
"bonus_quota"?: number | null,
"distributor_id"?: string,
"first_week_ending"?: string,
"fiscal_year"?: number,
"id"?: string,
"oem_q_bonus_rate"?: number | null,
"oem_quota"?: number | null,
"oem_year_reward"?: string | null,
"q_bonus_rate"?: number | null,
"q_weights"?: (number)[] | null,
"quota"?: number | null,
"territory_id"?: string,
"weeks"?: number
}
Relationships: [
{
foreignKeyName: "rn_sales_plans_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_sales_plans_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_sales_plans_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_sales_weeks": {
Row: {
"distributor_id": string,
"from_workbook": boolean,
"id": string,
"oem_sales": number | null,
"sales": number | null,
"source": string,
"territory_id": string,
"week_ending": string
}
ComputedFields: never
Insert: {
"distributor_id": string,
"from_workbook"?: boolean,
"id"?: string,
"oem_sales"?: number | null,
"sales"?: number | null,
"source": string,
"territory_id": string,
"week_ending": string
}
Update: {
"distributor_id"?: string,
"from_workbook"?: boolean,
"id"?: string,
"oem_sales"?: number | null,
"sales"?: number | null,
"source"?: string,
"territory_id"?: string,
"week_ending"?: string
}
Relationships: [
{
foreignKeyName: "rn_sales_weeks_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_sales_weeks_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_sales_weeks_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_shelf_years": {
Row: {
"account_id": string,
"distributor_id": string,
"part_no": string,
"restocked": number | null,
"sold": number | null,
"year": number
}
ComputedFields: never
Insert: {
"account_id": string,
"distributor_id": string,
"part_no": string,
"restocked"?: number | null,
"sold"?: number | null,
"year": number
}
Update: {
"account_id"?: string,
"distributor_id"?: string,
"part_no"?: string,
"restocked"?: number | null,
"sold"?: number | null,
"year"?: number
}
Relationships: [
{
foreignKeyName: "rn_shelf_years_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shelf_years_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_shop_cards": {
Row: {
"body": string | null,
"distributor_id": string,
"id": string,
"link_label": string | null,
"link_url": string | null,
"slot": string,
"title": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"body"?: string | null,
"distributor_id": string,
"id"?: string,
"link_label"?: string | null,
"link_url"?: string | null,
"slot": string,
"title"?: string | null,
"updated_at"?: string
}
Update: {
"body"?: string | null,
"distributor_id"?: string,
"id"?: string,
"link_label"?: string | null,
"link_url"?: string | null,
"slot"?: string,
"title"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_shop_cards_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_cards_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_shop_cpro": {
Row: {
"account_id": string,
"distributor_id": string,
"from_date": string,
"id": string,
"ro_count": number,
"to_date": string
}
ComputedFields: never
Insert: {
"account_id": string,
"distributor_id": string,
"from_date": string,
"id"?: string,
"ro_count": number,
"to_date": string
}
Update: {
"account_id"?: string,
"distributor_id"?: string,
"from_date"?: string,
"id"?: string,
"ro_count"?: number,
"to_date"?: string
}
Relationships: [
{
foreignKeyName: "rn_shop_cpro_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_cpro_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_cpro_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_cpro_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_cpro_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_cpro_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_cpro_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_shop_settings": {
Row: {
"account_id": string,
"distributor_id": string,
"labor_cost": number | null,
"updated_at": string,
"updated_by": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"distributor_id": string,
"labor_cost"?: number | null,
"updated_at"?: string,
"updated_by"?: string | null
}
Update: {
"account_id"?: string,
"distributor_id"?: string,
"labor_cost"?: number | null,
"updated_at"?: string,
"updated_by"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_shop_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_shop_settings_account_id_fkey"
columns: ["account_id"]
isOneToOne: true
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_shop_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_special_order_turndowns": {
Row: {
"account_id": string,
"account_name": string | null,
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"id": string,
"part_no": string | null,
"qty": number | null,
"raised_by": string | null,
"reason": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"special_order_id": string,
"status": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"id"?: string,
"part_no"?: string | null,
"qty"?: number | null,
"raised_by"?: string | null,
"reason"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"special_order_id": string,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"part_no"?: string | null,
"qty"?: number | null,
"raised_by"?: string | null,
"reason"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"special_order_id"?: string,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_special_order_turndowns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_order_turndowns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_order_turndowns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_order_turndowns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_order_turndowns_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_order_turndowns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_order_turndowns_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_special_order_turndowns_special_order_id_fkey"
columns: ["special_order_id"]
isOneToOne: false
referencedRelation: "rn_special_orders"
referencedColumns: ["id"]
}
]
},
"rn_special_orders": {
Row: {
"account_id": string,
"account_name": string | null,
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"description": string | null,
"distributor_id": string,
"fulfilled_at": string | null,
"fulfilled_by": string | null,
"id": string,
"invoice_id": string | null,
"invoiced_at": string | null,
"is_test": boolean,
"loaded_at": string | null,
"needed_by": string | null,
"note": string | null,
"part_no": string,
"product_id": string | null,
"qty": number,
"raised_by": string | null,
"refused_at": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"status": string,
"stock_order_id": string | null,
"territory_id": string | null,
"updated_at": string,
"van_id": string | null,
"visit_id": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"description"?: string | null,
"distributor_id": string,
"fulfilled_at"?: string | null,
"fulfilled_by"?: string | null,
"id"?: string,
"invoice_id"?: string | null,
"invoiced_at"?: string | null,
"is_test"?: boolean,
"loaded_at"?: string | null,
"needed_by"?: string | null,
"note"?: string | null,
"part_no": string,
"product_id"?: string | null,
"qty": number,
"raised_by"?: string | null,
"refused_at"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"stock_order_id"?: string | null,
"territory_id"?: string | null,
"updated_at"?: string,
"van_id"?: string | null,
"visit_id"?: string | null
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"description"?: string | null,
"distributor_id"?: string,
"fulfilled_at"?: string | null,
"fulfilled_by"?: string | null,
"id"?: string,
"invoice_id"?: string | null,
"invoiced_at"?: string | null,
"is_test"?: boolean,
"loaded_at"?: string | null,
"needed_by"?: string | null,
"note"?: string | null,
"part_no"?: string,
"product_id"?: string | null,
"qty"?: number,
"raised_by"?: string | null,
"refused_at"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"stock_order_id"?: string | null,
"territory_id"?: string | null,
"updated_at"?: string,
"van_id"?: string | null,
"visit_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_special_orders_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_orders_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_orders_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_orders_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_special_orders_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_orders_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_special_orders_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_special_orders_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_special_orders_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_special_orders_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_special_orders_stock_order_id_fkey"
columns: ["distributor_id","stock_order_id"]
isOneToOne: false
referencedRelation: "rn_stock_docs"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_special_orders_van_id_fkey"
columns: ["distributor_id","van_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_special_orders_visit_id_fkey"
columns: ["distributor_id","visit_id"]
isOneToOne: false
referencedRelation: "rn_visits"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_spiff_changes": {
Row: {
"account_id": string,
"account_name": string | null,
"account_product_id": string | null,
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"id": string,
"kept": string | null,
"new_advisor": number | null,
"new_alt": number | null,
"new_tech": number | null,
"note": string | null,
"old_advisor": number | null,
"old_alt": number | null,
"old_tech": number | null,
"part_no": string,
"raised_by": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"status": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"account_product_id"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"id"?: string,
"kept"?: string | null,
"new_advisor"?: number | null,
"new_alt"?: number | null,
"new_tech"?: number | null,
"note"?: string | null,
"old_advisor"?: number | null,
"old_alt"?: number | null,
"old_tech"?: number | null,
"part_no": string,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"account_product_id"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"kept"?: string | null,
"new_advisor"?: number | null,
"new_alt"?: number | null,
"new_tech"?: number | null,
"note"?: string | null,
"old_advisor"?: number | null,
"old_alt"?: number | null,
"old_tech"?: number | null,
"part_no"?: string,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_spiff_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_changes_account_product_id_fkey"
columns: ["distributor_id","account_product_id"]
isOneToOne: false
referencedRelation: "rn_account_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_spiff_lines": {
Row: {
"account_id": string,
"claim_week": string | null,
"claimed_on": string | null,
"colour": string | null,
"column_id": string | null,
"created_at": string,
"distributor_id": string,
"earned": number,
"employee_id": string | null,
"funded_by": string | null,
"id": string,
"list_week": string | null,
"method": string | null,
"paid": number,
"paid_for": string | null,
"payee_is_store": boolean | null,
"payee_name": string,
"payout_type": string | null,
"product_id": string | null,
"qty": number | null,
"run_id": string,
"staff_group": string | null,
"territory_id": string | null,
"unit_value": number | null
}
ComputedFields: never
Insert: {
"account_id": string,
"claim_week"?: string | null,
"claimed_on"?: string | null,
"colour"?: string | null,
"column_id"?: string | null,
"created_at"?: string,
"distributor_id": string,
"earned"?: number,
"employee_id"?: string | null,
"funded_by"?: string | null,
"id"?: string,
"list_week"?: string | null,
"method"?: string | null,
"paid"?: number,
"paid_for"?: string | null,
"payee_is_store"?: boolean | null,
"payee_name": string,
"payout_type"?: string | null,
"product_id"?: string | null,
"qty"?: number | null,
"run_id": string,
"staff_group"?: string | null,
"territory_id"?: string | null,
"unit_value"?: number | null
}
Update: {
"account_id"?: string,
"claim_week"?: string | null,
"claimed_on"?: string | null,
"colour"?: string | null,
"column_id"?: string | null,
"created_at"?: string,
"distributor_id"?: string,
"earned"?: number,
"employee_id"?: string | null,
"funded_by"?: string | null,
"id"?: string,
"list_week"?: string | null,
"method"?: string | null,
"paid"?: number,
"paid_for"?: string | null,
"payee_is_store"?: boolean | null,
"payee_name"?: string,
"payout_type"?: string | null,
"product_id"?: string | null,
"qty"?: number | null,
"run_id"?: string,
"staff_group"?: string | null,
"territory_id"?: string | null,
"unit_value"?: number | null
}
Relationships: [
{
foreignKeyName: "rn_spiff_lines_claimed_on_fkey"
columns: ["distributor_id","claimed_on"]
isOneToOne: false
referencedRelation: "rn_week_checkins"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_spiff_lines_employee_id_fkey"
columns: ["distributor_id","employee_id"]
isOneToOne: false
referencedRelation: "rn_account_employees"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_lines_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_lines_run_id_fkey"
columns: ["run_id"]
isOneToOne: false
referencedRelation: "rn_spiff_runs"
referencedColumns: ["id"]
}
]
},
"rn_spiff_rates": {
Row: {
"account_id": string | null,
"colour": string,
"distributor_id": string,
"funded_by": string,
"id": string,
"kind": string,
"method": string,
"note": string | null,
"payout_type": string | null,
"unit_value": number,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"colour": string,
"distributor_id": string,
"funded_by": string,
"id"?: string,
"kind"?: string,
"method": string,
"note"?: string | null,
"payout_type"?: string | null,
"unit_value": number,
"updated_at"?: string
}
Update: {
"account_id"?: string | null,
"colour"?: string,
"distributor_id"?: string,
"funded_by"?: string,
"id"?: string,
"kind"?: string,
"method"?: string,
"note"?: string | null,
"payout_type"?: string | null,
"unit_value"?: number,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_spiff_rates_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_rates_account_id_fkey"
columns: ["distributor_id","account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_spiff_rates_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_rates_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_spiff_runs": {
Row: {
"account_id": string,
"basis": string,
"created_at": string,
"distributor_id": string,
"id": string,
"period_end": string | null,
"period_start": string | null,
"run_date": string,
"source_file": string | null,
"territory_id": string | null,
"updated_at": string,
"week_ending": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"basis"?: string,
"created_at"?: string,
"distributor_id": string,
"id"?: string,
"period_end"?: string | null,
"period_start"?: string | null,
"run_date": string,
"source_file"?: string | null,
"territory_id"?: string | null,
"updated_at"?: string,
"week_ending"?: string | null
}
Update: {
"account_id"?: string,
"basis"?: string,
"created_at"?: string,
"distributor_id"?: string,
"id"?: string,
"period_end"?: string | null,
"period_start"?: string | null,
"run_date"?: string,
"source_file"?: string | null,
"territory_id"?: string | null,
"updated_at"?: string,
"week_ending"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_spiff_runs_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_runs_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_runs_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_runs_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_spiff_runs_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_runs_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_spiff_runs_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_stock_doc_lines": {
Row: {
"added_at": string | null,
"created_at": string,
"distributor_id": string,
"id": string,
"note": string | null,
"part_no": string,
"product_id": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"qty_received": number | null,
"qty_requested": number,
"sort": number,
"special_order_id": string | null,
"stock_doc_id": string
}
ComputedFields: never
Insert: {
"added_at"?: string | null,
"created_at"?: string,
"distributor_id": string,
"id"?: string,
"note"?: string | null,
"part_no": string,
"product_id"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"qty_received"?: number | null,
"qty_requested"?: number,
"sort"?: number,
"special_order_id"?: string | null,
"stock_doc_id": string
}
Update: {
"added_at"?: string | null,
"created_at"?: string,
"distributor_id"?: string,
"id"?: string,
"note"?: string | null,
"part_no"?: string,
"product_id"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"qty_received"?: number | null,
"qty_requested"?: number,
"sort"?: number,
"special_order_id"?: string | null,
"stock_doc_id"?: string
}
Relationships: [
{
foreignKeyName: "rn_stock_doc_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_stock_doc_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_stock_doc_lines_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_doc_lines_special_order_id_fkey"
columns: ["distributor_id","special_order_id"]
isOneToOne: false
referencedRelation: "rn_special_orders"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_doc_lines_stock_doc_id_fkey"
columns: ["stock_doc_id"]
isOneToOne: false
referencedRelation: "rn_stock_docs"
referencedColumns: ["id"]
}
]
},
"rn_stock_docs": {
Row: {
"counterparty_location_id": string | null,
"created_at": string,
"created_by": string | null,
"discard_requested_at": string | null,
"discard_requested_by": string | null,
"discard_requested_by_name": string | null,
"distributor_id": string,
"doc_date": string,
"id": string,
"kind": string,
"location_id": string,
"notes": string | null,
"posted_at": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"received_at": string | null,
"received_by": string | null,
"seen": Json | null,
"sent_at": string | null,
"sent_by": string | null,
"status": string,
"verified_at": string | null,
"verified_by": string | null
}
ComputedFields: never
Insert: {
"counterparty_location_id"?: string | null,
"created_at"?: string,
"created_by"?: string | null,
"discard_requested_at"?: string | null,
"discard_requested_by"?: string | null,
"discard_requested_by_name"?: string | null,
"distributor_id": string,
"doc_date"?: string,
"id"?: string,
"kind": string,
"location_id": string,
"notes"?: string | null,
"posted_at"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"received_at"?: string | null,
"received_by"?: string | null,
"seen"?: Json | null,
"sent_at"?: string | null,
"sent_by"?: string | null,
"status": string,
"verified_at"?: string | null,
"verified_by"?: string | null
}
Update: {
"counterparty_location_id"?: string | null,
"created_at"?: string,
"created_by"?: string | null,
"discard_requested_at"?: string | null,
"discard_requested_by"?: string | null,
"discard_requested_by_name"?: string | null,
"distributor_id"?: string,
"doc_date"?: string,
"id"?: string,
"kind"?: string,
"location_id"?: string,
"notes"?: string | null,
"posted_at"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"received_at"?: string | null,
"received_by"?: string | null,
"seen"?: Json | null,
"sent_at"?: string | null,
"sent_by"?: string | null,
"status"?: string,
"verified_at"?: string | null,
"verified_by"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_stock_docs_counterparty_location_id_fkey"
columns: ["distributor_id","counterparty_location_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_docs_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_stock_docs_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_stock_docs_location_id_fkey"
columns: ["location_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["id"]
}
]
},
"rn_stock_locations": {
Row: {
"active": boolean,
"distributor_id": string,
"id": string,
"kind": string,
"name": string,
"territory_id": string | null
}
ComputedFields: never
Insert: {
"active"?: boolean,
"distributor_id": string,
"id"?: string,
"kind": string,
"name": string,
"territory_id"?: string | null
}
Update: {
"active"?: boolean,
"distributor_id"?: string,
"id"?: string,
"kind"?: string,
"name"?: string,
"territory_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_stock_locations_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_stock_locations_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_stock_locations_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_stock_moves": {
Row: {
"counted": number | null,
"created_at": string,
"created_by": string | null,
"distributor_id": string,
"equipment_id": string | null,
"expected": number | null,
"id": string,
"invoice_id": string | null,
"location_id": string,
"note": string | null,
"occurred_at": string,
"part_no": string,
"product_id": string | null,
"qty": number,
"reason": string,
"stock_doc_id": string | null
}
ComputedFields: never
Insert: {
"counted"?: number | null,
"created_at"?: string,
"created_by"?: string | null,
"distributor_id": string,
"equipment_id"?: string | null,
"expected"?: number | null,
"id"?: string,
"invoice_id"?: string | null,
"location_id": string,
"note"?: string | null,
"occurred_at"?: string,
"part_no": string,
"product_id"?: string | null,
"qty": number,
"reason": string,
"stock_doc_id"?: string | null
}
Update: {
"counted"?: number | null,
"created_at"?: string,
"created_by"?: string | null,
"distributor_id"?: string,
"equipment_id"?: string | null,
"expected"?: number | null,
"id"?: string,
"invoice_id"?: string | null,
"location_id"?: string,
"note"?: string | null,
"occurred_at"?: string,
"part_no"?: string,
"product_id"?: string | null,
"qty"?: number,
"reason"?: string,
"stock_doc_id"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_stock_moves_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_stock_moves_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_stock_moves_equipment_id_fkey"
columns: ["distributor_id","equipment_id"]
isOneToOne: false
referencedRelation: "rn_account_equipment"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_moves_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_moves_invoice_id_fkey"
columns: ["distributor_id","invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_moves_location_id_fkey"
columns: ["location_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_stock_moves_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_stock_moves_stock_doc_id_fkey"
columns: ["distributor_id","stock_doc_id"]
isOneToOne: false
referencedRelation: "rn_stock_docs"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_term_changes": {
Row: {
"account_id": string,
"account_name": string | null,
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"id": string,
"kept": string | null,
"new_terms": string,
"note": string | null,
"old_terms": string | null,
"raised_by": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"status": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"id"?: string,
"kept"?: string | null,
"new_terms": string,
"note"?: string | null,
"old_terms"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"kept"?: string | null,
"new_terms"?: string,
"note"?: string | null,
"old_terms"?: string | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_term_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_term_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_term_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_term_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_term_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_term_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_term_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_territory_counts": {
Row: {
"distributor_id": string,
"id": string,
"opened_at": string,
"territory_id": string
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"opened_at"?: string,
"territory_id": string
}
Update: {
"distributor_id"?: string,
"id"?: string,
"opened_at"?: string,
"territory_id"?: string
}
Relationships: [
{
foreignKeyName: "rn_territory_counts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_territory_counts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_territory_counts_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_territory_price_lists": {
Row: {
"created_by": string | null,
"distributor_id": string,
"id": string,
"price_list_id": string,
"territory_id": string
}
ComputedFields: never
Insert: {
"created_by"?: string | null,
"distributor_id": string,
"id"?: string,
"price_list_id": string,
"territory_id": string
}
Update: {
"created_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"price_list_id"?: string,
"territory_id"?: string
}
Relationships: [
{
foreignKeyName: "rn_territory_price_lists_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_territory_price_lists_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_territory_price_lists_price_list_id_fkey"
columns: ["price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_territory_price_lists_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_territory_settings": {
Row: {
"delivery_mode": string,
"distributor_id": string,
"id": string,
"salesperson": string | null,
"territory_id": string,
"updated_at": string | null,
"van_no": string | null
}
ComputedFields: never
Insert: {
"delivery_mode"?: string,
"distributor_id": string,
"id"?: string,
"salesperson"?: string | null,
"territory_id": string,
"updated_at"?: string | null,
"van_no"?: string | null
}
Update: {
"delivery_mode"?: string,
"distributor_id"?: string,
"id"?: string,
"salesperson"?: string | null,
"territory_id"?: string,
"updated_at"?: string | null,
"van_no"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_territory_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_territory_settings_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_territory_settings_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_time_off": {
Row: {
"approved_at": string | null,
"approved_by": string | null,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"from_date": string,
"id": string,
"raised_by": string | null,
"reason": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"status": string,
"territory_id": string,
"to_date": string,
"updated_at": string
}
ComputedFields: never
Insert: {
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"from_date": string,
"id"?: string,
"raised_by"?: string | null,
"reason"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id": string,
"to_date": string,
"updated_at"?: string
}
Update: {
"approved_at"?: string | null,
"approved_by"?: string | null,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"from_date"?: string,
"id"?: string,
"raised_by"?: string | null,
"reason"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string,
"to_date"?: string,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_time_off_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_time_off_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_time_off_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_token_changes": {
Row: {
"account_id": string,
"account_name": string | null,
"approved_at": string | null,
"approved_by": string | null,
"colour": string,
"decline_reason": string | null,
"declined_at": string | null,
"declined_by": string | null,
"distributor_id": string,
"id": string,
"kept": string | null,
"new_value": number,
"note": string | null,
"old_value": number | null,
"raised_by": string | null,
"requested_at": string,
"requested_by": string,
"revoke_reason": string | null,
"revoked_at": string | null,
"revoked_by": string | null,
"status": string,
"territory_id": string | null,
"updated_at": string
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"colour": string,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id": string,
"id"?: string,
"kept"?: string | null,
"new_value": number,
"note"?: string | null,
"old_value"?: number | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by": string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"approved_at"?: string | null,
"approved_by"?: string | null,
"colour"?: string,
"decline_reason"?: string | null,
"declined_at"?: string | null,
"declined_by"?: string | null,
"distributor_id"?: string,
"id"?: string,
"kept"?: string | null,
"new_value"?: number,
"note"?: string | null,
"old_value"?: number | null,
"raised_by"?: string | null,
"requested_at"?: string,
"requested_by"?: string,
"revoke_reason"?: string | null,
"revoked_at"?: string | null,
"revoked_by"?: string | null,
"status"?: string,
"territory_id"?: string | null,
"updated_at"?: string
}
Relationships: [
{
foreignKeyName: "rn_token_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_token_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_token_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_token_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_token_changes_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_token_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_token_changes_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_van_par": {
Row: {
"distributor_id": string,
"id": string,
"location_id": string,
"par": number,
"part_no": string,
"updated_at": string | null,
"updated_by": string | null
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"location_id": string,
"par": number,
"part_no": string,
"updated_at"?: string | null,
"updated_by"?: string | null
}
Update: {
"distributor_id"?: string,
"id"?: string,
"location_id"?: string,
"par"?: number,
"part_no"?: string,
"updated_at"?: string | null,
"updated_by"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_van_par_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_van_par_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_van_par_location_id_fkey"
columns: ["location_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["id"]
}
]
},
"rn_visit_lines": {
Row: {
"account_id": string | null,
"counted": number | null,
"delivered": number | null,
"distributor_id": string,
"id": string,
"lost_qty": number | null,
"lost_unit_value": number | null,
"lost_week": string | null,
"note": string | null,
"ordered": number | null,
"par_at_visit": number | null,
"part_no": string,
"product_id": string | null,
"sort": number | null,
"suggested": number | null,
"visit_id": string
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"counted"?: number | null,
"delivered"?: number | null,
"distributor_id": string,
"id"?: string,
"lost_qty"?: number | null,
"lost_unit_value"?: number | null,
"lost_week"?: string | null,
"note"?: string | null,
"ordered"?: number | null,
"par_at_visit"?: number | null,
"part_no": string,
"product_id"?: string | null,
"sort"?: number | null,
"suggested"?: number | null,
"visit_id": string
}
Update: {
"account_id"?: string | null,
"counted"?: number | null,
"delivered"?: number | null,
"distributor_id"?: string,
"id"?: string,
"lost_qty"?: number | null,
"lost_unit_value"?: number | null,
"lost_week"?: string | null,
"note"?: string | null,
"ordered"?: number | null,
"par_at_visit"?: number | null,
"part_no"?: string,
"product_id"?: string | null,
"sort"?: number | null,
"suggested"?: number | null,
"visit_id"?: string
}
Relationships: [
{
foreignKeyName: "rn_visit_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_visit_lines_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_visit_lines_product_id_fkey"
columns: ["distributor_id","product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["distributor_id","id"]
},{
foreignKeyName: "rn_visit_lines_visit_id_fkey"
columns: ["visit_id"]
isOneToOne: false
referencedRelation: "rn_visits"
referencedColumns: ["id"]
}
]
},
"rn_visits": {
Row: {
"account_id": string,
"account_name": string | null,
"carried_by_rep": boolean,
"created_at": string,
"distributor_id": string,
"heard_until": string | null,
"id": string,
"merged": (string)[],
"notes": string | null,
"outcome": string | null,
"outcome_reason": string | null,
"source": string,
"status": string,
"territory_id": string | null,
"unread": Json | null,
"updated_at": string,
"visit_date": string,
"visited_by": string | null,
"week_ending": string | null
}
ComputedFields: never
Insert: {
"account_id": string,
"account_name"?: string | null,
"carried_by_rep"?: boolean,
"created_at"?: string,
"distributor_id": string,
"heard_until"?: string | null,
"id"?: string,
"merged"?: (string)[],
"notes"?: string | null,
"outcome"?: string | null,
"outcome_reason"?: string | null,
"source"?: string,
"status"?: string,
"territory_id"?: string | null,
"unread"?: Json | null,
"updated_at"?: string,
"visit_date": string,
"visited_by"?: string | null,
"week_ending"?: string | null
}
Update: {
"account_id"?: string,
"account_name"?: string | null,
"carried_by_rep"?: boolean,
"created_at"?: string,
"distributor_id"?: string,
"heard_until"?: string | null,
"id"?: string,
"merged"?: (string)[],
"notes"?: string | null,
"outcome"?: string | null,
"outcome_reason"?: string | null,
"source"?: string,
"status"?: string,
"territory_id"?: string | null,
"unread"?: Json | null,
"updated_at"?: string,
"visit_date"?: string,
"visited_by"?: string | null,
"week_ending"?: string | null
}
Relationships: [
{
foreignKeyName: "rn_visits_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_visits_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_week_checkin_items": {
Row: {
"amount": number | null,
"checkin_id": string,
"description": string | null,
"distributor_id": string,
"id": string,
"kind": string,
"sort": number
}
ComputedFields: never
Insert: {
"amount"?: number | null,
"checkin_id": string,
"description"?: string | null,
"distributor_id": string,
"id"?: string,
"kind"?: string,
"sort"?: number
}
Update: {
"amount"?: number | null,
"checkin_id"?: string,
"description"?: string | null,
"distributor_id"?: string,
"id"?: string,
"kind"?: string,
"sort"?: number
}
Relationships: [
{
foreignKeyName: "rn_week_checkin_items_checkin_id_fkey"
columns: ["checkin_id"]
isOneToOne: false
referencedRelation: "rn_week_checkins"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_week_checkin_items_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_week_checkin_items_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_week_checkins": {
Row: {
"claim_week": string | null,
"covers_since": string | null,
"distributor_id": string,
"ending_mileage": number | null,
"exp_auto": number | null,
"exp_demo": number | null,
"exp_gas": number | null,
"exp_rings": number | null,
"exp_travel": number | null,
"id": string,
"kept_by": string | null,
"notes": string | null,
"submitted_at": string | null,
"submitted_by": string | null,
"submitted_name": string | null,
"territory_id": string,
"updated_at": string | null,
"week_ending": string
}
ComputedFields: never
Insert: {
"claim_week"?: string | null,
"covers_since"?: string | null,
"distributor_id": string,
"ending_mileage"?: number | null,
"exp_auto"?: number | null,
"exp_demo"?: number | null,
"exp_gas"?: number | null,
"exp_rings"?: number | null,
"exp_travel"?: number | null,
"id"?: string,
"kept_by"?: string | null,
"notes"?: string | null,
"submitted_at"?: string | null,
"submitted_by"?: string | null,
"submitted_name"?: string | null,
"territory_id": string,
"updated_at"?: string | null,
"week_ending": string
}
Update: {
"claim_week"?: string | null,
"covers_since"?: string | null,
"distributor_id"?: string,
"ending_mileage"?: number | null,
"exp_auto"?: number | null,
"exp_demo"?: number | null,
"exp_gas"?: number | null,
"exp_rings"?: number | null,
"exp_travel"?: number | null,
"id"?: string,
"kept_by"?: string | null,
"notes"?: string | null,
"submitted_at"?: string | null,
"submitted_by"?: string | null,
"submitted_name"?: string | null,
"territory_id"?: string,
"updated_at"?: string | null,
"week_ending"?: string
}
Relationships: [
{
foreignKeyName: "rn_week_checkins_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_week_checkins_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"role_assignments": {
Row: {
"distributor_id": string,
"ends_on": string | null,
"id": string,
"person_id": string,
"person_name": string | null,
"role": string,
"scope_id": string,
"scope_kind": string,
"starts_on": string
}
ComputedFields: never
Insert: {
"distributor_id": string,
"ends_on"?: string | null,
"id"?: string,
"person_id": string,
"person_name"?: string | null,
"role": string,
"scope_id": string,
"scope_kind": string,
"starts_on"?: string
}
Update: {
"distributor_id"?: string,
"ends_on"?: string | null,
"id"?: string,
"person_id"?: string,
"person_name"?: string | null,
"role"?: string,
"scope_id"?: string,
"scope_kind"?: string,
"starts_on"?: string
}
Relationships: [
{
foreignKeyName: "role_assignments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "role_assignments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"role_capabilities": {
Row: {
"capability": string,
"distributor_id": string,
"id": string,
"role": string
}
ComputedFields: never
Insert: {
"capability": string,
"distributor_id": string,
"id"?: string,
"role": string
}
Update: {
"capability"?: string,
"distributor_id"?: string,
"id"?: string,
"role"?: string
}
Relationships: [
{
foreignKeyName: "role_capabilities_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "role_capabilities_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"territories": {
Row: {
"distributor_id": string,
"id": string,
"name": string,
"periods_began_on": string | null
}
ComputedFields: never
Insert: {
"distributor_id": string,
"id"?: string,
"name": string,
"periods_began_on"?: string | null
}
Update: {
"distributor_id"?: string,
"id"?: string,
"name"?: string,
"periods_began_on"?: string | null
}
Relationships: [
{
foreignKeyName: "territories_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "territories_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
}
}
Views: {
"rn_account_pricing": {
Row: {
"account_id": string,
"container_cost": number | null,
"container_cost_with_incentives": number | null,
"cost_per_service": number | null,
"cost_with_incentives": number | null,
"incentive_per_container": number | null,
"incentive_per_service": number | null,
"labor_charge": number | null,
"labor_rate_in_force": number | null,
"markup_in_force": number | null,
"part_no": string,
"product_id": string | null,
"retail_parts": number | null,
"revenue_per_container": number | null,
"services_per_container": number | null,
"total_service": number | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
}
]
},
"rn_current_prices": {
Row: {
"advisor_spiff": number | null,
"effective_from": string,
"id": string,
"incentive": number | null,
"price": number | null,
"price_list_id": string,
"price_source": string | null,
"product_id": string,
"tech_spiff": number | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_price_list_items_price_list_id_fkey"
columns: ["price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_price_list_items_product_id_fkey"
columns: ["product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["id"]
}
]
},
"rn_dated_prices": {
Row: {
"effective_from": string,
"incentive": number | null,
"price": number | null,
"price_list_id": string,
"product_id": string,
"until": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_price_list_items_price_list_id_fkey"
columns: ["price_list_id"]
isOneToOne: false
referencedRelation: "rn_price_lists"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_price_list_items_product_id_fkey"
columns: ["product_id"]
isOneToOne: false
referencedRelation: "rn_products"
referencedColumns: ["id"]
}
]
},
"rn_delivery_queue": {
Row: {
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"customer_no": string | null,
"customer_po": string | null,
"delivered_at": string | null,
"delivered_by": string | null,
"delivered_by_name": string | null,
"distributor_id": string,
"doc_date": string,
"document_no": string | null,
"id": string,
"kind": string,
"line_count": number | null,
"mark": string | null,
"may_see_prices": boolean | null,
"order_total": number | null,
"ordered_at": string | null,
"printed_at": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"pulled_by_name": string | null,
"pulled_lines": Json | null,
"received_by": string | null,
"rides_on": string | null,
"salesperson": string | null,
"sent_at": string | null,
"ship_to_address": string | null,
"ship_to_city": string | null,
"ship_to_name": string | null,
"ship_to_postal_code": string | null,
"ship_to_ref": string | null,
"ship_to_state": string | null,
"signature": string | null,
"signed": boolean | null,
"signed_at": string | null,
"signed_on_paper": boolean,
"status": string,
"tax_amount": number | null,
"territory_id": string | null,
"warehouse_confirmed_at": string | null
}
ComputedFields: never
Insert: {
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"customer_no"?: string | null,
"customer_po"?: string | null,
"delivered_at"?: string | null,
"delivered_by"?: string | null,
"delivered_by_name"?: never,
"distributor_id"?: string | null,
"doc_date"?: string | null,
"document_no"?: string | null,
"id"?: string | null,
"kind"?: string | null,
"line_count"?: never,
"mark"?: never,
"may_see_prices"?: never,
"order_total"?: never,
"ordered_at"?: string | null,
"printed_at"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"pulled_by_name"?: never,
"pulled_lines"?: Json | null,
"received_by"?: string | null,
"rides_on"?: string | null,
"salesperson"?: string | null,
"sent_at"?: string | null,
"ship_to_address"?: string | null,
"ship_to_city"?: string | null,
"ship_to_name"?: string | null,
"ship_to_postal_code"?: string | null,
"ship_to_ref"?: string | null,
"ship_to_state"?: string | null,
"signature"?: string | null,
"signed"?: never,
"signed_at"?: string | null,
"signed_on_paper"?: boolean | null,
"status"?: string | null,
"tax_amount"?: never,
"territory_id"?: string | null,
"warehouse_confirmed_at"?: string | null
}
Update: {
"bill_to_address"?: string | null,
"bill_to_city"?: string | null,
"bill_to_name"?: string | null,
"bill_to_postal_code"?: string | null,
"bill_to_state"?: string | null,
"customer_no"?: string | null,
"customer_po"?: string | null,
"delivered_at"?: string | null,
"delivered_by"?: string | null,
"delivered_by_name"?: never,
"distributor_id"?: string | null,
"doc_date"?: string | null,
"document_no"?: string | null,
"id"?: string | null,
"kind"?: string | null,
"line_count"?: never,
"mark"?: never,
"may_see_prices"?: never,
"order_total"?: never,
"ordered_at"?: string | null,
"printed_at"?: string | null,
"pulled_at"?: string | null,
"pulled_by"?: string | null,
"pulled_by_name"?: never,
"pulled_lines"?: Json | null,
"received_by"?: string | null,
"rides_on"?: string | null,
"salesperson"?: string | null,
"sent_at"?: string | null,
"ship_to_address"?: string | null,
"ship_to_city"?: string | null,
"ship_to_name"?: string | null,
"ship_to_postal_code"?: string | null,
"ship_to_ref"?: string | null,
"ship_to_state"?: string | null,
"signature"?: string | null,
"signed"?: never,
"signed_at"?: string | null,
"signed_on_paper"?: boolean | null,
"status"?: string | null,
"tax_amount"?: never,
"territory_id"?: string | null,
"warehouse_confirmed_at"?: string | null
}
Relationships: [
]
},
"rn_delivery_queue_lines": {
Row: {
"amount": number | null,
"description": string | null,
"id": string,
"invoice_id": string,
"note": string | null,
"part_no": string,
"qty": number,
"qty_asked": number | null,
"serials": (string)[] | null,
"short_note": string | null,
"sort": number,
"unit": string,
"unit_incentive": number | null,
"unit_price": number | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["id"]
}
]
},
"rn_doubtful_visits": {
Row: {
"account_id": string,
"id": string | null,
"updated_at": string | null,
"visit_date": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_history_visit_months": {
Row: {
"account_id": string | null,
"cost": number | null,
"dealer_name": string,
"month": number,
"territory_code": string | null,
"units": number | null,
"visits": number | null,
"year": number
}
ComputedFields: never
Insert: {
"account_id"?: string | null,
"cost"?: number | null,
"dealer_name"?: string | null,
"month"?: number | null,
"territory_code"?: string | null,
"units"?: number | null,
"visits"?: number | null,
"year"?: number | null
}
Update: {
"account_id"?: string | null,
"cost"?: number | null,
"dealer_name"?: string | null,
"month"?: number | null,
"territory_code"?: string | null,
"units"?: number | null,
"visits"?: number | null,
"year"?: number | null
}
Relationships: [
]
},
"rn_invoice_summary": {
Row: {
"account_id": string,
"account_name": string | null,
"bill_to_address": string | null,
"bill_to_city": string | null,
"bill_to_name": string | null,
"bill_to_postal_code": string | null,
"bill_to_state": string | null,
"billed_total": number | null,
"cost_total": number | null,
"created_at": string,
"customer_no": string | null,
"customer_po": string | null,
"delivered_at": string | null,
"delivered_by": string | null,
"distributor_id": string,
"doc_date": string,
"document_no": string | null,
"id": string,
"incentive_total": number | null,
"invoice_total": number | null,
"is_test": boolean,
"kind": string,
"line_count": number | null,
"notes": string | null,
"ordered_at": string | null,
"printed_at": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"raised_by": string | null,
"received_by": string | null,
"salesperson": string | null,
"sent_at": string | null,
"ship_to_address": string | null,
"ship_to_city": string | null,
"ship_to_name": string | null,
"ship_to_postal_code": string | null,
"ship_to_ref": string | null,
"ship_to_state": string | null,
"signature": string | null,
"signature_cleared_at": string | null,
"signature_cleared_by": string | null,
"signature_clears": number,
"signed_at": string | null,
"signed_on_paper": boolean,
"status": string,
"tax_amount": number | null,
"territory_id": string | null,
"units": number | null,
"unpriced_lines": number | null,
"visit_id": string | null,
"voided_at": string | null,
"warehouse_confirmed_at": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_invoices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoices_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "rn_invoices_visit_id_fkey"
columns: ["distributor_id","visit_id"]
isOneToOne: false
referencedRelation: "rn_visits"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_last_visit": {
Row: {
"account_id": string,
"last_visit": string
}
ComputedFields: never
Relationships: [
]
},
"rn_letterhead": {
Row: {
"address": string | null,
"city": string | null,
"distributor_id": string,
"invoice_template": string | null,
"legal_name": string | null,
"logo_data": string | null,
"name": string,
"phone": string | null,
"postal_code": string | null,
"signatory_name": string | null,
"signatory_title": string | null,
"state": string | null,
"supplier_no": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_open_requests": {
Row: {
"account_name": string | null,
"distributor_id": string | null,
"id": string | null,
"kind": string | null,
"needed_by": string | null,
"requested_at": string | null,
"requested_by": string | null,
"since": string | null,
"stands": Json | null,
"summary": string | null,
"territory_id": string | null,
"updated_at": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_part_canon": {
Row: {
"ambiguous": boolean | null,
"description": string | null,
"distributor_id": string | null,
"k": string | null,
"name": string | null,
"part_no": string | null,
"product_id": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_pull_queue": {
Row: {
"distributor_id": string,
"doc_date": string,
"id": string,
"line_count": number | null,
"location_name": string,
"notes": string | null,
"pulled_at": string | null,
"pulled_by": string | null,
"status": string,
"territory_id": string | null,
"units_requested": number | null,
"verified_at": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_pull_queue_lines": {
Row: {
"bill_no": string | null,
"case_qty": number | null,
"description": string | null,
"id": string,
"part_no": string | null,
"qty_received": number | null,
"qty_requested": number,
"sort": number,
"stock_doc_id": string
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_stock_doc_lines_stock_doc_id_fkey"
columns: ["stock_doc_id"]
isOneToOne: false
referencedRelation: "rn_stock_docs"
referencedColumns: ["id"]
}
]
},
"rn_recent_visits": {
Row: {
"account_id": string,
"calls": number | null,
"id": string | null,
"status": string | null,
"unread": Json | null,
"updated_at": string | null,
"visit_date": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_retired_in_progress": {
Row: {
"distributor_id": string,
"id": string,
"name": string,
"territory_id": string | null
}
ComputedFields: never
Insert: {
"distributor_id"?: string | null,
"id"?: string | null,
"name"?: string | null,
"territory_id"?: string | null
}
Update: {
"distributor_id"?: string | null,
"id"?: string | null,
"name"?: string | null,
"territory_id"?: string | null
}
Relationships: [
{
foreignKeyName: "accounts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "accounts_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
},{
foreignKeyName: "accounts_territory_id_fkey"
columns: ["distributor_id","territory_id"]
isOneToOne: false
referencedRelation: "territories"
referencedColumns: ["distributor_id","id"]
}
]
},
"rn_sheet_documents": {
Row: {
"account_id": string | null,
"created_at": string | null,
"delivered_at": string | null,
"distributor_id": string | null,
"doc_date": string | null,
"document_no": string | null,
"id": string | null,
"kind": string | null,
"signed_at": string | null,
"signed_on_paper": boolean | null,
"status": string | null,
"times": number | null,
"visit_id": string | null,
"voided_at": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_sheet_lines": {
Row: {
"account_id": string | null,
"amount": number | null,
"description": string | null,
"id": string,
"incentive_amount": number | null,
"invoice_id": string,
"net_amount": number | null,
"part_no": string,
"product_id": string | null,
"qty": number | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoice_summary"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_invoice_lines_invoice_id_fkey"
columns: ["invoice_id"]
isOneToOne: false
referencedRelation: "rn_invoices"
referencedColumns: ["id"]
}
]
},
"rn_sheet_payments": {
Row: {
"account_id": string,
"amount": number,
"created_at": string,
"distributor_id": string,
"document_no": string | null,
"id": string,
"invoice_id": string | null,
"is_gone": boolean | null,
"method": string,
"moved_from": string | null,
"notes": string | null,
"received_by": string | null,
"received_on": string,
"reference": string | null,
"returns": string | null,
"territory_id": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_sheet_payouts": {
Row: {
"account_id": string | null,
"claimed_on": string | null,
"colour": string | null,
"employee_id": string | null,
"id": string | null,
"list_week": string | null,
"method": string | null,
"paid": number | null,
"paid_week": string | null,
"payee_name": string | null,
"payout_type": string | null,
"qty": number | null,
"run_id": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
]
},
"rn_sheet_prepaid": {
Row: {
"account_id": string,
"amount": number,
"created_at": string,
"distributor_id": string,
"id": string,
"invoice_id": string | null,
"method": string,
"moved_from": string | null,
"notes": string | null,
"received_by": string | null,
"received_on": string,
"reference": string | null,
"returns": string | null,
"sheet_week": string | null,
"territory_id": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
},
"rn_shelf_sizes": {
Row: {
"account_id": string,
"lines": number | null,
"prices": number | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_account_products_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
}
]
},
"rn_spiff_pot": {
Row: {
"account_id": string,
"earned": number | null,
"last_paid_on": string | null,
"owed": number | null,
"paid": number | null,
"paid_oem": number | null,
"paid_spiff": number | null,
"people": Json | null
}
ComputedFields: never
Relationships: [
]
},
"rn_stock_on_hand": {
Row: {
"known": boolean,
"last_moved": string | null,
"location_id": string,
"on_hand": number,
"part_no": string
}
ComputedFields: never
Insert: {
"known"?: boolean | null,
"last_moved"?: string | null,
"location_id"?: string | null,
"on_hand"?: number | null,
"part_no"?: string | null
}
Update: {
"known"?: boolean | null,
"last_moved"?: string | null,
"location_id"?: string | null,
"on_hand"?: number | null,
"part_no"?: string | null
}
Relationships: [
{
foreignKeyName: "stock_location_id_fkey"
columns: ["location_id"]
isOneToOne: false
referencedRelation: "rn_stock_locations"
referencedColumns: ["id"]
}
]
},
"rn_van_seals": {
Row: {
"seal": string | null,
"territory_id": string
}
ComputedFields: never
Insert: {
"seal"?: never,
"territory_id"?: string | null
}
Update: {
"seal"?: never,
"territory_id"?: string | null
}
Relationships: [
]
},
"rn_waiting_money": {
Row: {
"account_id": string,
"amount": number,
"created_at": string,
"distributor_id": string,
"document_no": string | null,
"id": string,
"invoice_id": string | null,
"method": string,
"moved_from": string | null,
"notes": string | null,
"received_by": string | null,
"received_on": string,
"reference": string | null,
"returns": string | null,
"territory_id": string | null,
"week_ending": string | null
}
ComputedFields: never
Relationships: [
{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "accounts"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_doubtful_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_last_visit"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_recent_visits"
referencedColumns: ["account_id"]
},{
foreignKeyName: "rn_payments_account_id_fkey"
columns: ["account_id"]
isOneToOne: false
referencedRelation: "rn_retired_in_progress"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "distributors"
referencedColumns: ["id"]
},{
foreignKeyName: "rn_payments_distributor_id_fkey"
columns: ["distributor_id"]
isOneToOne: false
referencedRelation: "rn_letterhead"
referencedColumns: ["distributor_id"]
}
]
}
}
Functions: {
"norm_account_name":
{ Args: { "": string }; Returns: string
},
"rn_account_approve":
{ Args: { "p_account_no": string,
"p_contacts": Json,
"p_id": string,
"p_seen": string,
"p_settings": Json }; Returns: Json
},
"rn_account_attached":
{ Args: { "p_id": string }; Returns: Json
},
"rn_account_copy":
{ Args: { "p_id": string,
"p_kept": string }; Returns: Json
},
"rn_account_delete":
{ Args: { "p_copy_of"?: string,
"p_id": string,
"p_seen"?: string }; Returns: Json
},
"rn_call_carry":
{ Args: { "p_visit": string }; Returns: undefined
},
"rn_call_owes":
{ Args: { "p_visit": string }; Returns: Json
},
"rn_calls_owing":
{ Args: { "p_territory": string }; Returns: (string)[]
},
"rn_can":
{ Args: { "cap": string }; Returns: boolean
},
"rn_checkin_all":
{ Args: { "p_end": string,
"p_from": string,
"p_since": string,
"p_to": string }; Returns: Json
},
"rn_checkin_left":
{ Args: { "p_end": string,
"p_from": string,
"p_since": string,
"p_territory": string,
"p_to": string }; Returns: Json
},
"rn_checkin_period":
{ Args: { "p_end": string,
"p_from": string,
"p_since": string,
"p_to": string }; Returns: Json
},
"rn_checkin_sheet":
{ Args: { "p_end": string,
"p_from": string,
"p_since": string,
"p_territory": string,
"p_to": string,
"p_week"?: string }; Returns: Json
},
"rn_count_post":
{ Args: { "p_id": string,
"p_lines": Json,
"p_location": string }; Returns: Json
},
"rn_deliveries_gone":
{ Args: Record<PropertyKey, never>; Returns: Json
},
"rn_draft_along":
{ Args: { "p_draft": string,
"p_signed_at"?: string,
"p_void": string }; Returns: (string)[]
},
"rn_equipment":
{ Args: { "p_account": string }; Returns: Json
},
"rn_equipment_collect":
{ Args: { "p_account": string,
"p_machines": Json,
"p_on": string,
"p_receipt"?: string }; Returns: Json
},
"rn_equipment_delete":
{ Args: { "p_account": string,
"p_machine": string }; Returns: Json
},
"rn_equipment_place":
{ Args: { "p_account": string,
"p_agreement"?: Json,
"p_from"?: string,
"p_joining"?: (string)[],
"p_machines": Json }; Returns: Json
},
"rn_equipment_sign":
{ Args: { "p_ink": Json,
"p_paper": string,
"p_seen": Json }; Returns: Json
},
"rn_equipment_undo":
{ Args: { "p_account": string,
"p_machine": string,
"p_seen": string }; Returns: Json
},
"rn_equipment_word":
{ Args: { "p_seen": string,
"p_wording": Json }; Returns: boolean
},
"rn_gone_names":
{ Args: Record<PropertyKey, never>; Returns: Json
},
"rn_group_hand":
{ Args: { "p_group": string,
"p_name": string,
"p_person": string,
"p_stores": (string)[] }; Returns: undefined
},
"rn_groups_seen":
{ Args: { "p_group"?: string,
"p_person"?: string }; Returns: Json
},
"rn_history_bundle":
{ Args: { "p_part": string }; Returns: Json
},
"rn_history_version":
{ Args: Record<PropertyKey, never>; Returns: string
},
"rn_home_rollup":
{ Args: { "p_today": string,
"p_week": string }; Returns: Json
},
"rn_left_by":
{ Args: { "p_gone": (string)[],
"p_territory": string }; Returns: Json
},
"rn_left_to_claim":
{ Args: { "p_territory": string }; Returns: Json
},
"rn_line_figures":
{ Args: { "additional_parts": number,
"advisor": number,
"alt": number,
"container_incentive": number,
"cost": number,
"is_withheld"?: boolean,
"labor_price": number,
"labor_rate": number,
"labor_time": number,
"markup": number,
"qts_per_service": number,
"retail_price": number,
"size_gallons": number,
"tech": number }; Returns: {
"container_cost_with_incentives": number,
"cost_per_service": number,
"cost_with_incentives": number,
"incentive_per_container": number,
"incentive_per_service": number,
"labor_charge": number,
"labor_rate_in_force": number,
"markup_in_force": number,
"retail_parts": number,
"revenue_per_container": number,
"services_per_container": number,
"total_service": number
}[]
},
"rn_load_previous":
{ Args: { "p_accounts": (string)[] }; Returns: Json
},
"rn_load_receive":
{ Args: { "p_lines": Json,
"p_load": string,
"p_seen": Json }; Returns: Json
},
"rn_money_back":
{ Args: { "p_ids": (string)[] }; Returns: number
},
"rn_my_account_line_set":
{ Args: { "p_additional_parts": number,
"p_effective_from": string,
"p_labor_price": number,
"p_labor_rate": number,
"p_labor_time": number,
"p_part_no": string,
"p_retail_price": number,
"p_seen"?: Json }; Returns: Json
},
"rn_my_account_lines":
{ Args: { "p_account": string }; Returns: Json
},
"rn_my_account_shop_set":
{ Args: { "p_labor_cost": number }; Returns: undefined
},
"rn_my_account_spans":
{ Args: { "p_account": string }; Returns: Json
},
"rn_on_the_way":
{ Args: { "p_location": string }; Returns: Json
},
"rn_paper":
{ Args: { "p_id": string }; Returns: Json
},
"rn_paper_land":
{ Args: { "p_docs": Json,
"p_seal"?: string,
"p_visit": string }; Returns: Json
},
"rn_paper_raise":
{ Args: { "p_beside"?: (string)[],
"p_docs"?: Json,
"p_requests"?: Json,
"p_save"?: Json,
"p_visit": string }; Returns: Json
},
"rn_payouts":
{ Args: { "p_from": string,
"p_to": string }; Returns: Json
},
"rn_payouts_copied":
{ Args: { "p_lists": Json,
"p_week": string }; Returns: undefined
},
"rn_payouts_had":
{ Args: { "p_week": string }; Returns: {
"copied": boolean,
"payouts": Json,
"territory_id": string
}[]
},
"rn_payouts_told":
{ Args: { "p_territory"?: string,
"p_week": string }; Returns: Json
},
"rn_person_name":
{ Args: { "p_id": string }; Returns: string
},
"rn_plan_ahead":
{ Args: { "p_territory": string,
"p_today": string }; Returns: number
},
"rn_purge_documents":
{ Args: { "p_ids": (string)[],
"p_signed"?: number }; Returns: number
},
"rn_reaches_login":
{ Args: { "p_id": string }; Returns: boolean
},
"rn_receipt_post":
{ Args: { "p_id": string,
"p_lines": Json,
"p_location": string }; Returns: Json
},
"rn_report_full_months":
{ Args: Record<PropertyKey, never>; Returns: Json
},
"rn_report_live_months":
{ Args: { "p_with_test": boolean }; Returns: Json
},
"rn_rights":
{ Args: Record<PropertyKey, never>; Returns: string
},
"rn_rows_save":
{ Args: { "p_rows": Json,
"p_table": string }; Returns: Json
},
"rn_series_change":
{ Args: { "p_account": string,
"p_calls": Json,
"p_gone": Json,
"p_seen": Json,
"p_series": Json }; Returns: boolean
},
"rn_setup_distributor":
{ Args: { "p_prefix": string,
"p_timezone": string,
"p_week_ends_on": number }; Returns: Json
},
"rn_sheet_cash":
{ Args: { "p_from": string,
"p_territory"?: string,
"p_to": string }; Returns: Json
},
"rn_sheet_reopen":
{ Args: { "p_seen": string,
"p_sheet": string }; Returns: undefined
},
"rn_sheet_turn_in":
{ Args: { "p_cash": number,
"p_sheet": string,
"p_total": number }; Returns: undefined
},
"rn_shelf_names":
{ Args: { "p_account": string,
"p_year": number }; Returns: Json
},
"rn_shelf_parts":
{ Args: { "p_location": string }; Returns: Json
},
"rn_shop_cpro_set":
{ Args: { "p_count": number,
"p_from": string,
"p_to": string }; Returns: Json
},
"rn_sign":
{ Args: { "p_docs": Json,
"p_ink"?: Json,
"p_payment"?: Json,
"p_submit"?: Json }; Returns: Json
},
"rn_sold_vs_restocked_json":
{ Args: { "p_accounts": (string)[],
"p_year": number }; Returns: Json
},
"rn_spiff_move":
{ Args: { "p_lines": (string)[],
"p_run": string,
"p_seen": string,
"p_stay": (string)[],
"p_week": string }; Returns: undefined
},
"rn_spiff_save":
{ Args: { "p_kept"?: (string)[],
"p_lines": Json,
"p_run": Json,
"p_seen"?: Json }; Returns: Json
},
"rn_spiff_week":
{ Args: { "p_account": string,
"p_week": string }; Returns: Json
},
"rn_stock_order_place":
{ Args: { "p_id"?: string,
"p_lines": Json,
"p_notes": string,
"p_specials": (string)[],
"p_waiting"?: (string)[] }; Returns: string
},
"rn_stock_order_receive":
{ Args: { "p_doc": string,
"p_received"?: Json }; Returns: Json
},
"rn_stock_order_shelf":
{ Args: Record<PropertyKey, never>; Returns: Json
},
"rn_stock_order_specials":
{ Args: Record<PropertyKey, never>; Returns: Json
},
"rn_stock_order_suggest":
{ Args: { "p_days": number,
"p_from": string,
"p_pct": number,
"p_territory": string }; Returns: Json
},
"rn_suggest_load":
{ Args: { "p_days": number,
"p_from": string,
"p_pct": number,
"p_territory": string,
"p_ticket"?: string }; Returns: Json
},
"rn_token_set":
{ Args: { "p_account": string,
"p_colour": string,
"p_seen"?: (number)[],
"p_value": number }; Returns: string
},
"rn_tracker_weeks":
{ Args: { "p_from": string,
"p_territory"?: string,
"p_to": string }; Returns: Json
},
"rn_transfer":
{ Args: { "p_id": string }; Returns: Json
},
"rn_transfer_decline":
{ Args: { "p_id": string }; Returns: Json
},
"rn_transfer_send":
{ Args: { "p_day": string,
"p_from": string,
"p_id": string,
"p_lines": Json,
"p_to": string }; Returns: Json
},
"rn_transfer_sign":
{ Args: { "p_id": string }; Returns: Json
},
"rn_visit_merge":
{ Args: { "p_kept": string,
"p_others": (string)[] }; Returns: Json
},
"rn_visit_save":
{ Args: { "p_gone"?: (string)[],
"p_joining"?: Json,
"p_levels"?: Json,
"p_lines": Json,
"p_seen"?: string,
"p_visit": Json }; Returns: Json
},
"rn_who_sends":
{ Args: { "p_held": Json }; Returns: Json
}
}
Enums: {
[_ in never]: never
}
CompositeTypes: {
[_ in never]: never
}
}
}
type DatabaseWithoutInternals = Omit<Database, '__InternalSupabase'>
type DefaultSchema = DatabaseWithoutInternals[Extract<keyof Database, "public">]
export type Tables<
DefaultSchemaTableNameOrOptions extends
| keyof (DefaultSchema["Tables"] & DefaultSchema["Views"])
| { schema: keyof DatabaseWithoutInternals },
TableName extends DefaultSchemaTableNameOrOptions extends {
schema: keyof DatabaseWithoutInternals
}
? keyof (DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"] &
DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Views"])
: never = never
> = DefaultSchemaTableNameOrOptions extends { schema: keyof DatabaseWithoutInternals }
? (DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"] &
DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Views"])[TableName] extends {
Row: infer R
}
? R
: never
: DefaultSchemaTableNameOrOptions extends keyof (DefaultSchema["Tables"] & DefaultSchema["Views"])
? (DefaultSchema["Tables"] & DefaultSchema["Views"])[DefaultSchemaTableNameOrOptions] extends {
Row: infer R
}
? R
: never
: never
export type TablesInsert<
DefaultSchemaTableNameOrOptions extends
| keyof DefaultSchema["Tables"]
| { schema: keyof DatabaseWithoutInternals },
TableName extends DefaultSchemaTableNameOrOptions extends {
schema: keyof DatabaseWithoutInternals
}
? keyof DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"]
: never = never
> = DefaultSchemaTableNameOrOptions extends { schema: keyof DatabaseWithoutInternals }
? DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"][TableName] extends {
Insert: infer I
}
? I
: never
: DefaultSchemaTableNameOrOptions extends keyof DefaultSchema["Tables"]
? DefaultSchema["Tables"][DefaultSchemaTableNameOrOptions] extends {
Insert: infer I
}
? I
: never
: never
export type TablesUpdate<
DefaultSchemaTableNameOrOptions extends
| keyof DefaultSchema["Tables"]
| { schema: keyof DatabaseWithoutInternals },
TableName extends DefaultSchemaTableNameOrOptions extends {
schema: keyof DatabaseWithoutInternals
}
? keyof DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"]
: never = never
> = DefaultSchemaTableNameOrOptions extends { schema: keyof DatabaseWithoutInternals }
? DatabaseWithoutInternals[DefaultSchemaTableNameOrOptions["schema"]]["Tables"][TableName] extends {
Update: infer U
}
? U
: never
: DefaultSchemaTableNameOrOptions extends keyof DefaultSchema["Tables"]
? DefaultSchema["Tables"][DefaultSchemaTableNameOrOptions] extends {
Update: infer U
}
? U
: never
: never
export type Enums<
DefaultSchemaEnumNameOrOptions extends
| keyof DefaultSchema["Enums"]
| { schema: keyof DatabaseWithoutInternals },
EnumName extends DefaultSchemaEnumNameOrOptions extends {
schema: keyof DatabaseWithoutInternals
}
? keyof DatabaseWithoutInternals[DefaultSchemaEnumNameOrOptions["schema"]]["Enums"]
: never = never
> = DefaultSchemaEnumNameOrOptions extends { schema: keyof DatabaseWithoutInternals }
? DatabaseWithoutInternals[DefaultSchemaEnumNameOrOptions["schema"]]["Enums"][EnumName]
: DefaultSchemaEnumNameOrOptions extends keyof DefaultSchema["Enums"]
? DefaultSchema["Enums"][DefaultSchemaEnumNameOrOptions]
: never
export type CompositeTypes<
PublicCompositeTypeNameOrOptions extends
| keyof DefaultSchema["CompositeTypes"]
| { schema: keyof DatabaseWithoutInternals },
CompositeTypeName extends PublicCompositeTypeNameOrOptions extends {
schema: keyof DatabaseWithoutInternals
}
? keyof DatabaseWithoutInternals[PublicCompositeTypeNameOrOptions["schema"]]["CompositeTypes"]
: never = never
> = PublicCompositeTypeNameOrOptions extends { schema: keyof DatabaseWithoutInternals }
? DatabaseWithoutInternals[PublicCompositeTypeNameOrOptions["schema"]]["CompositeTypes"][CompositeTypeName]
: PublicCompositeTypeNameOrOptions extends keyof DefaultSchema["CompositeTypes"]
? DefaultSchema["CompositeTypes"][PublicCompositeTypeNameOrOptions]
: never
export const Constants = {
"public": {
Enums: {
}
}
} as const
