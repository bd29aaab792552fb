-- What stands at the head of printed paper, for everybody who prints it.
create or replace view rn_letterhead with (security_invoker = true) as
select d.id as distributor_id, d.name, s.legal_name, s.address, s.city, s.state, s.postal_code, s.phone, s.supplier_no, s.logo_data,
       s.invoice_template, s.signatory_name, s.signatory_title
from distributors d
left join rn_distributor_settings s on s.distributor_id = d.id
where d.id = (select private.my_distributor()) and not (select private.is_store());
